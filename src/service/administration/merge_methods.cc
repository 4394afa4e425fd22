// Folds entities that are one and the same into a single one. The state machine does it, and checks
// everything again (graph/apply/merge.h); the plan made here only tells what would happen.

#include <algorithm>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>

#include <fmt/core.h>

#include "base/clock.h"
#include "base/text/text.h"
#include "graph/attributes.h"
#include "graph/records.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "storage/scan.h"
#include "storage/uuid.h"
#include "wire/pb/admin.h"

namespace kelbrant::service {
namespace {

using graph::Uuid16;
using storage::uuid_text;

// What a node has been merged into, as a client should read it.
std::optional<std::string> superseded_by(const pb::NodeRecord& node) {
  const pb::PValue* const value = node.attributes.get(graph::kSupersededBy);
  if (!value) return std::nullopt;
  const std::string* const text = value->kind.string_value();
  if (!text) return "";
  const std::optional<Uuid16> uuid = storage::parse_uuid(*text);
  return uuid ? uuid_text(*uuid) : *text;
}

struct Merge {
  std::string group_id;
  Uuid16 winner;
  std::set<Uuid16> losers;
};

edge::Result<Merge> parse(const pb::MergeEntitiesRequest& request) {
  TRY(require(!request.group_id.empty(),
              "group_id is required: a merge is scoped to exactly one group"));
  const std::optional<Uuid16> winner = storage::parse_uuid(request.winner_uuid);
  TRY(require(winner.has_value(),
              fmt::format("winner_uuid {} is not a valid uuid", quoted_text(request.winner_uuid))));
  TRY(require(!request.loser_uuids.empty(),
              "loser_uuids is required: name at least one entity to fold into the winner"));
  Merge merge{.group_id = request.group_id, .winner = *winner};
  for (const std::string& text : request.loser_uuids) {
    const std::optional<Uuid16> loser = storage::parse_uuid(text);
    TRY(require(loser.has_value(),
                fmt::format("loser uuid {} is not a valid uuid", quoted_text(text))));
    TRY(require(loser != winner,
                fmt::format("the winner {} also appears in loser_uuids; a merge cannot fold an "
                            "entity into itself",
                            request.winner_uuid)));
    merge.losers.insert(*loser);
  }
  return merge;
}

// Reads one moment of the shard.
class Planner {
 public:
  Planner(const exec::Engine& engine, rivize::Txn txn, const Merge& merge)
      : store_(engine.store()), shard_(engine.shard()), txn_(std::move(txn)), merge_(merge) {}

  // Fills in the names, the losers and what would move.
  edge::Result<> plan(pb::MergeEntitiesResponse& reply) {
    const std::string winner_text = uuid_text(merge_.winner);
    const auto winner = TRY(in_context("reading the winner entity failed", find(merge_.winner)));
    if (!winner) {
      return fail(
          edge::not_found(fmt::format("winner {} names no node on the shard that owns "
                                      "group {}",
                                      winner_text, merge_.group_id)));
    }
    TRY(require(winner->group_id == merge_.group_id,
                fmt::format("winner {} is not in group {}; a merge never crosses a group boundary",
                            winner_text, merge_.group_id)));
    if (const auto other = superseded_by(*winner)) {
      return fail(edge::failed_precondition(
          fmt::format("winner {} has itself already been merged into {}; merging onto it would "
                      "build a chain no read path follows. Merge onto {} instead",
                      winner_text, *other, *other)));
    }
    reply.winner_name = winner->name;

    std::set<std::string> aliases;
    uint64_t edges = 0;
    for (const Uuid16& loser : merge_.losers) {
      pb::MergedEntity merged = TRY(describe(loser));
      edges += merged.incident_edges;
      if (!merged.already_superseded && !merged.name.empty() && merged.name != winner->name) {
        aliases.insert(merged.name);
      }
      reply.losers.push_back(std::move(merged));
    }
    reply.edges_to_repoint = saturated(edges);
    reply.aliases_to_fold.assign(aliases.begin(), aliases.end());
    return {};
  }

 private:
  static uint32_t saturated(uint64_t count) {
    return static_cast<uint32_t>(std::min<uint64_t>(count, std::numeric_limits<uint32_t>::max()));
  }

  graph::Result<std::optional<pb::NodeRecord>> find(const Uuid16& uuid) {
    return graph::get_node(txn_, store_, shard_, uuid);
  }

  edge::Result<pb::MergedEntity> describe(const Uuid16& loser) {
    const std::string text = uuid_text(loser);
    auto node = TRY(in_context("reading loser " + text, find(loser)));
    if (!node) {
      return fail(edge::not_found(fmt::format(
          "loser {} names no node on the shard that owns group {}", text, merge_.group_id)));
    }
    TRY(require(node->group_id == merge_.group_id,
                fmt::format("loser {} is not in group {}; a merge never pulls facts across groups",
                            text, merge_.group_id)));
    pb::MergedEntity merged{.uuid = text, .name = std::move(node->name)};
    if (auto other = superseded_by(*node)) {
      merged.already_superseded = true;
      merged.superseded_by = std::move(*other);
    } else {
      merged.incident_edges = TRY(count_edges(loser));
    }
    return merged;
  }

  // One that leads back to its own source counts once.
  edge::Result<uint32_t> count_edges(const Uuid16& node) {
    std::unordered_set<Uuid16> edges;
    auto rows = storage::key_iterator(txn_, store_[graph::Cf::kGEdgeIncidence],
                                      storage::keys::endpoint_incidence_prefix(shard_, node));
    for (rows.seek_to_first(); rows.valid(); rows.next()) {
      const auto parsed = storage::keys::parse_endpoint_incidence_key(rows.key());
      if (!parsed) {
        return fail(edge::internal("malformed endpoint-incidence key while summarizing edges for " +
                                   uuid_text(node)));
      }
      edges.insert(parsed->edge);
    }
    if (const auto status = rows.status(); !status) {
      return fail(edge::internal(fmt::format("scanning incident edges for {} failed: {}",
                                             uuid_text(node), status.error().message())));
    }
    return saturated(edges.size());
  }

  const graph::Store& store_;
  const uint32_t shard_;
  rivize::Txn txn_;
  const Merge& merge_;
};

edge::Status commit_error(const exec::EngineError& error, const pb::MergeEntitiesRequest& request) {
  using Kind = graph::ApplyError::Kind;
  const std::string context =
      fmt::format("merging into {} in group {}", request.winner_uuid, request.group_id);
  const exec::ExecError* const cause = error.exec_error();
  const std::optional<Kind> kind = cause ? cause->apply_kind() : std::nullopt;
  if (kind == Kind::kRejected) {
    std::string_view reason = error.message();
    if (reason.starts_with(graph::ApplyError::kRejection)) {
      reason.remove_prefix(graph::ApplyError::kRejection.size());
    }
    return edge::aborted(fmt::format(
        "{}: the replicated apply rejected the command ({}) — committed state changed after it was "
        "validated. Nothing was written; re-run with dry_run = true to see the current reason, "
        "which the applying node also logged in full",
        context, reason));
  }
  if (kind == Kind::kLostLeadership || kind == Kind::kStaleRouting) {
    return edge::unavailable(fmt::format(
        "{}: leadership or routing moved before the merge committed ({}); retry against the "
        "current leader",
        context, error.message()));
  }
  if (cause && cause->graph_kind() == graph::GraphError::Kind::kInvalidBatch) {
    return edge::aborted(fmt::format(
        "{}: the command was rejected at apply — {}. Nothing was written (a merge is rejected in "
        "full, never partially applied)",
        context, error.message()));
  }
  return edge::internal(fmt::format("{}: {}", context, error.message()));
}

edge::Result<pb::MergeEntitiesResponse> merge_entities(const Coordinator& coordinator,
                                                       const pb::MergeEntitiesRequest& request) {
  const Merge merge = TRY(parse(request));
  TRY(require(
      request.dry_run || request.confirm,
      fmt::format("MergeEntities is destructive and hard to reverse: it would fold {} entities "
                  "into {} in group {}, repointing their edges, taking them out of the vector and "
                  "fulltext indexes and stamping them superseded. Run it with dry_run = true to "
                  "see exactly what it would do, then set confirm = true to proceed",
                  merge.losers.size(), request.winner_uuid, request.group_id)));
  const auto engine = TRY(coordinator.route(request.group_id, Access::kWrite));

  pb::MergeEntitiesResponse reply{
      .group_id = request.group_id, .winner_uuid = request.winner_uuid, .dry_run = request.dry_run};
  TRY(Planner(*engine, TRY(begin_read(*engine)), merge).plan(reply));
  const bool is_done =
      std::ranges::all_of(reply.losers, [](const auto& loser) { return loser.already_superseded; });
  if (request.dry_run || is_done) return reply;

  pb::MergeEntities effect{
      .group_id = merge.group_id, .winner_uuid = merge.winner.to_bytes(), .reason = request.reason};
  for (const Uuid16& loser : merge.losers) effect.loser_uuids.push_back(loser.to_bytes());
  const auto committed = engine->commit(
      exec::CommitMode::kForeground,
      [&](const graph::Store&, uint32_t shard) -> exec::Result<pb::EffectsBatch> {
        return pb::EffectsBatch{.shard_id = shard,
                                .created_at_us = Clock::system().now_us(),
                                .effects = {pb::Effect::merge_entities(std::move(effect))}};
      });
  if (!committed) return fail(commit_error(committed.error(), request));
  reply.applied = true;
  return reply;
}

}  // namespace

void merge_methods(const Collaborators& node, edge::Routes& routes) {
  routes.add(pb::AdminService::kMergeEntities,
             [coordinator = node.require<Coordinator>()](const edge::Call&, const auto& request) {
               return merge_entities(*coordinator, request);
             });
}

}  // namespace kelbrant::service
