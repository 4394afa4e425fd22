// Turns of conversations and other episodes: stored word for word, and enriched later.

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

#include <fmt/core.h>

#include "authz/encoding/content_id.h"
#include "base/clock.h"
#include "base/text/excerpt.h"
#include "base/text/text.h"
#include "base/text/utf8.h"
#include "enrich/stages/reviews.h"
#include "exec/commit_queue.h"
#include "graph/episode.h"
#include "graph/queues/sessions.h"
#include "graph/takeover.h"
#include "service/call_report.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "wire/pb/memory.h"
#include "wire/pb/projections.h"

namespace kelbrant::service {
namespace {

using graph::Uuid16;

// Turns are committed in rounds. Sequence numbers that were given out earlier in a round are not in
// the store yet, so they are remembered here.
class EpisodeRound {
 public:
  EpisodeRound(const graph::Store& store, uint32_t shard)
      : store_(store), shard_(shard), txn_(store.begin()) {}

  // Gives the session's next number out.
  Result<uint64_t> take_seq(const Uuid16& session) {
    auto entry = next_seq_.find(session);
    if (entry == next_seq_.end()) {
      const uint64_t next = TRY(graph::next_session_seq(txn_, store_, shard_, session));
      entry = next_seq_.emplace(session, next).first;
    }
    return entry->second++;
  }

  // Where a turn's link to a document leads; nothing if it should be in this shard but is not. A
  // private document lies in its group's shard, not in the one that follows from its content.
  Result<std::optional<graph::ContentTarget>> find(graph::ContentTarget document,
                                                   ByteView content_id, std::string_view group_id) {
    using graph::AclTag;
    const Bytes group_tag = AclTag::group_for(group_id).to_bytes();
    const Uuid16 own = authz::private_content_node_uuid(content_id, group_id);
    if (TRY(has_node(own, {group_id, group_tag}))) {
      return graph::ContentTarget{own, shard_, document.routing_epoch};
    }
    const AclTag tag{AclTag::Kind::kContent, authz::content_acl_id(content_id)};
    if (TRY(has_node(document.node, {"", tag.to_bytes()}))) {
      document.shard = shard_;
    } else if (document.shard == shard_) {
      return std::nullopt;
    }
    return document;
  }

  // Adds the turn's node and its link. Removes what other tenants have stored under these ids.
  Result<> add_link(const Uuid16& episode, const std::string& group_id,
                    const graph::ContentTarget& document, pb::EffectsBatch& batch) {
    for (pb::Effect& effect :
         graph::build_content_link(episode, group_id, document, batch.created_at_us)) {
      const pb::EdgeRecord* const link = effect.op.put_edge();
      const auto removals =
          link ? TRY(graph::take_over(txn_, store_, shard_, Uuid16::load(link->edge_uuid.data()),
                                      graph::Owner::of(*link)))
               : TRY(graph::take_over(txn_, store_, shard_, episode,
                                      graph::Owner::of(*effect.op.put_node())));
      batch.effects.insert(batch.effects.end(), removals.begin(), removals.end());
      batch.effects.push_back(std::move(effect));
    }
    return {};
  }

 private:
  Result<bool> has_node(const Uuid16& uuid, const graph::Owner& owner) {
    const auto row = TRY(txn_.find(store_[graph::Cf::kGNode], graph::keys::node_key(shard_, uuid)));
    return row && owner.owns(TRY(wire::decode<pb::NodeAccessProjection>(*row)));
  }

  const graph::Store& store_;
  const uint32_t shard_;
  rivize::Txn txn_;
  std::unordered_map<Uuid16, uint64_t> next_seq_;
};

using EpisodeQueue = exec::CommitQueue<EpisodeRound>;

class Episodes {
 public:
  explicit Episodes(const Collaborators& node)
      : coordinator_(node.coordinator), debug_log_(node.debug_sink) {}

  edge::Result<pb::AddEpisodeResponse> add(const edge::Call& call, pb::AddEpisodeRequest request) {
    CallReport report(*debug_log_, DebugStage::kAddEpisode);
    if (report) {
      report->group_id = request.group_id;
      report->session_id = request.session_id;
      report->input_full = utf8_lossy(request.content);
      report->input_summary = fmt::format("content {} B: {}", request.content.size(),
                                          quoted_text(first_characters(report->input_full, 400)));
    }
    const edge::Result<Uuid16> episode = commit_turn(call, request);
    if (report && episode) {
      report->title = "episode ingested — enrichment pending";
      report->output_summary =
          fmt::format("episode {} · enrich_state {}", storage::uuid_text(*episode).substr(0, 13),
                      std::to_underlying(pb::EnrichState::kPending));
      report->trace_id = episode->bytes;
    } else if (report) {
      report->title = "episode ingest failed";
    }
    report.send(episode);
    return pb::AddEpisodeResponse{.episode_uuid = storage::uuid_text(TRY(episode)),
                                  .enrich_state = pb::EnrichState::kPending};
  }

 private:
  edge::Result<Uuid16> commit_turn(const edge::Call& call, const pb::AddEpisodeRequest& request) {
    TRY(require_group("AddEpisode", request.group_id));
    constexpr size_t kMostReviews = 100;
    TRY(require(
        request.attached_reviews.size() <= kMostReviews,
        fmt::format("AddEpisode: a turn may have at most {} attached_reviews", kMostReviews)));
    const auto engine =
        TRY(route_group(call, *coordinator_, "AddEpisode", request.group_id, Access::kWrite));
    std::optional<graph::ContentTarget> document;
    if (const size_t size = request.content_ref.size(); size == authz::kContentIdSize) {
      const auto [shard, routing_epoch] = coordinator_->place_of_content(request.content_ref);
      document = {.node = authz::content_node_uuid(request.content_ref),
                  .shard = shard,
                  .routing_epoch = routing_epoch};
    } else if (size > 0) {
      return fail(edge::invalid_argument(
          fmt::format("AddEpisode: content_ref must be a 32-byte content-id, got {} bytes", size)));
    }

    const Uuid16 session = graph::session_uuid_from_id(request.group_id, request.session_id);
    std::optional<Uuid16> episode;
    const auto committed = queue_of(*engine).commit(
        request.group_id, [&](EpisodeRound& round) -> Result<pb::EffectsBatch> {
          // Whoever has gone may have looked for the turn, and added it again. An error would end
          // the round for those who wait.
          if (call.cancelled()) return pb::EffectsBatch{.shard_id = engine->shard()};
          const int64_t now_us = Clock::system().now_us();
          pb::EffectsBatch batch{.shard_id = engine->shard(),
                                 .request_id = storage::random_uuid().to_bytes(),
                                 .created_at_us = now_us};
          graph::CanonicalEpisode turn =
              graph::canonicalize(request, session, TRY(round.take_seq(session)), now_us, {});
          batch.effects.push_back(pb::Effect::append_session_message(std::move(turn.append)));
          batch.effects.push_back(pb::Effect::put_enrichment(std::move(turn.enrichment)));
          std::optional<graph::ContentTarget> source;
          if (document) {
            source = TRY(round.find(*document, request.content_ref, request.group_id));
          }
          if (source) TRY(round.add_link(turn.episode_uuid, request.group_id, *source, batch));
          episode = turn.episode_uuid;
          return batch;
        });
    if (!committed) return fail(committed.error());
    if (!episode) return fail(exec::abandoned());
    for (const pb::AttachedReview& review : request.attached_reviews) {
      if (call.cancelled()) return fail(exec::abandoned());
      if (const auto kept = commit_review(*engine, *episode, request.group_id, review); !kept) {
        // Not the error's own status: a client who asked again would store the turn twice.
        return fail(edge::internal(fmt::format("turn {} is stored, but not all of its reviews: {}",
                                               storage::uuid_text(*episode), kept.error().text)));
      }
    }
    return *episode;
  }

  static edge::Result<> commit_review(exec::Engine& engine, const Uuid16& episode,
                                      const std::string& group_id,
                                      const pb::AttachedReview& review) {
    TRY(engine.commit({exec::CommitMode::kForeground, group_id},
                      [&](const graph::Store& store, uint32_t shard) -> Result<pb::EffectsBatch> {
                        return enrich::build_attached_review_batch_from_pb(
                            store, shard, episode, review, group_id, Clock::system().now_us());
                      }));
    return {};
  }

  // One for each engine, made at the first turn.
  EpisodeQueue& queue_of(exec::Engine& engine) EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    return queues_.try_emplace(&engine, engine).first->second;
  }

  const std::shared_ptr<Coordinator> coordinator_;
  const std::shared_ptr<DebugSink> debug_log_;

  Mutex mutex_;
  std::map<exec::Engine*, EpisodeQueue> queues_ GUARDED_BY(mutex_);
};

}  // namespace

void episode_methods(const Collaborators& node, edge::Routes& routes) {
  const auto episodes = std::make_shared<Episodes>(node);
  routes.add(pb::MemoryService::kAddEpisode, std::bind_front(&Episodes::add, episodes));
}

}  // namespace kelbrant::service
