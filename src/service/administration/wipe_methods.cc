// Deletes data for good: all that a group owns, or one category of it; of one group or of all. Each
// shard's leader does it (exec/wipe.h). A call that has failed may have deleted a part, and is
// simply repeated.

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/clock.h"
#include "cluster/group_proposer.h"
#include "exec/wipe.h"
#include "graph/inspect/counts.h"
#include "meta/routing.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "wire/pb/admin.h"

namespace kelbrant::service {
namespace {

using graph::Counts;
using pb::AdminService;
using pb::WipeCategory;

struct Wipe {
  std::string_view name;  // in messages
  std::string_view group_id;
  pb::Effect effect;
  std::function<Result<Counts>(const graph::Store& store, uint32_t shard)> count;

  pb::EffectsBatch batch(uint32_t shard) const {
    return {.shard_id = shard, .created_at_us = Clock::system().now_us(), .effects = {effect}};
  }
};

// A shard as it was, as far as this node knows.
struct Before {
  Counts counts = {};
  bool is_up_to_date = false;

  bool is_clean() const {
    return is_up_to_date &&
           std::ranges::all_of(counts, [](const auto& count) { return count.second == 0; });
  }
};

// What the reply to a wipe tells: what was there before, on the shards that this node hosts.
template <typename Response>
void add_counts(const Counts& counts, Response& reply) {
  for (const auto& [family, count] : counts) reply.deleted_counts[family] += count;
}

class Wipes {
 public:
  explicit Wipes(const Collaborators& node)
      : coordinator_(node.coordinator), routing_(node.routing), proposer_(node.group_proposer) {}

  edge::Result<pb::WipeNamespaceResponse> wipe_namespace(
      edge::Call& call, const pb::WipeNamespaceRequest& request) const {
    TRY(require(request.confirm,
                "WipeNamespace is destructive and irreversible; set confirm = true to proceed"));
    pb::WipeNamespaceResponse reply;
    TRY(run(call,
            {.name = "wipe",
             .group_id = request.group_id,
             .effect = pb::Effect::wipe_group({.group_id = request.group_id}),
             .count =
                 [&](const graph::Store& store, uint32_t shard) {
                   return graph::wipe_group_counts(store, shard, request.group_id);
                 }},
            reply));
    return reply;
  }

  edge::Result<pb::WipeDataResponse> wipe_data(edge::Call& call,
                                               const pb::WipeDataRequest& request) const {
    TRY(require(request.confirm,
                "WipeData is destructive and irreversible; set confirm = true to proceed"));
    TRY(require(wire::is_known(request.category) && request.category != WipeCategory::kUnspecified,
                "WipeData requires a known category (graph, enrichment, dreams, vectors, or "
                "postings)"));
    TRY(require(request.category != WipeCategory::kPostings || request.group_id.empty(),
                "the postings category is whole-store only; leave group_id empty (its df/corpus "
                "aggregates are not per-group separable)"));
    pb::WipeDataResponse reply{.category = request.category};
    TRY(run(call,
            {.name = "wipe-data",
             .group_id = request.group_id,
             .effect = pb::Effect::wipe_data(
                 {.category = request.category, .group_id = request.group_id}),
             .count =
                 [&](const graph::Store& store, uint32_t shard) {
                   return graph::wipe_data_counts(store, shard, request.category, request.group_id);
                 }},
            reply));
    return reply;
  }

 private:
  template <typename Response>
  edge::Result<> run(edge::Call& call, const Wipe& wipe, Response& reply) const {
    if (!proposer_) return run_here(call, wipe, reply);
    const std::vector<uint32_t> shards = TRY(targets(wipe.group_id));
    for (const uint32_t shard : shards) TRY(require_no_packs(shard, wipe));
    for (const uint32_t shard : shards) {
      // Whoever has asked again stores new data as soon as that is answered.
      TRY(check_waiting(call));
      const Before before = TRY(look_here(shard, wipe));
      const bool is_asked_for = wipe.group_id.empty() || shard == shards.front();
      if (!is_asked_for && before.is_clean()) continue;
      add_counts(before.counts, reply);
      TRY(propose(call, shard, wipe));
      ++reply.shards_wiped;
    }
    return {};
  }

  // Refuses the wipe if the shard holds packs. Its leader would refuse it too, but perhaps only
  // after other shards have lost their data.
  edge::Result<> require_no_packs(uint32_t shard, const Wipe& wipe) const {
    const auto replica = coordinator_->replica_of(shard);
    if (!replica) return {};
    const auto passed = exec::check_wipe(replica->store(), shard, wipe.effect);
    if (passed || passed.error().code() != Error::kFailedPrecondition) return {};
    return fail(passed.error());
  }

  // On a node without a cluster.
  template <typename Response>
  edge::Result<> run_here(const edge::Call& call, const Wipe& wipe, Response& reply) const {
    std::vector<std::shared_ptr<exec::Engine>> engines = coordinator_->owner_shard_engines();
    if (!wipe.group_id.empty()) {
      engines = {TRY(coordinator_->route(wipe.group_id, Access::kWrite))};
    }
    for (const auto& engine : engines) {
      TRY(check_waiting(call));
      add_counts(TRY(in_context(fmt::format("{} commit failed", wipe.name), commit(*engine, wipe))),
                 reply);
      ++reply.shards_wiped;
    }
    return {};
  }

  static Result<Counts> commit(exec::Engine& engine, const Wipe& wipe) {
    const Counts before = TRY(wipe.count(engine.store(), engine.shard()));
    TRY(exec::commit_wipe(engine, wipe.batch(engine.shard())));
    return before;
  }

  // A group's own shard comes first. Scripts that named another group, or none, may have stored
  // some of it on any other.
  edge::Result<std::vector<uint32_t>> targets(std::string_view group_id) const {
    const auto routing = routing_->current();
    if (routing->table().shards.empty()) {
      return fail(edge::failed_precondition(
          "no routing table on this node; cannot resolve shard leaders for the wipe"));
    }
    std::vector<uint32_t> shards;
    if (!group_id.empty()) shards.push_back(routing->shard_of(group_id));
    for (const pb::ShardInfo& shard : routing->table().shards) {
      const bool is_first = !shards.empty() && shards.front() == shard.shard_id;
      if (shard.kind == pb::ShardKind::kOwner && !is_first) shards.push_back(shard.shard_id);
    }
    return shards;
  }

  edge::Result<Before> look_here(uint32_t shard, const Wipe& wipe) const {
    const auto replica = coordinator_->replica_of(shard);
    if (!replica) return Before();
    const bool is_up_to_date = replica->begin_read(exec::ReadConsistency::stale(0)).has_value();
    return Before{TRY(in_context(fmt::format("wipe pre-count failed on shard {}", shard),
                                 wipe.count(replica->store(), shard))),
                  is_up_to_date};
  }

  // Repeats the proposal while the shard has no leader.
  edge::Result<> propose(edge::Call& call, uint32_t shard, const Wipe& wipe) const {
    constexpr int kAttempts = 8;
    for (int attempt = 1;; ++attempt) {
      const auto applied = proposer_->propose_to_group(shard, wipe.batch(shard));
      if (applied) return {};
      // All other failures are temporary.
      if (applied.error().code() == Error::kRejected) {
        return fail(edge::failed_precondition(applied.error().message()));
      }
      if (attempt == kAttempts || !call.sleep_for(attempt * std::chrono::milliseconds(500))) {
        return fail(edge::unavailable(
            fmt::format("{} propose to shard {} leader failed after {} attempts: {}", wipe.name,
                        shard, attempt, applied.error().message())));
      }
    }
  }

  const std::shared_ptr<Coordinator> coordinator_;
  const std::shared_ptr<const meta::RoutingCache> routing_;
  const std::shared_ptr<cluster::GroupProposer> proposer_;  // null without a cluster
};

}  // namespace

void wipe_methods(const Collaborators& node, edge::Routes& routes) {
  const auto wipes = std::make_shared<Wipes>(node);
  routes.add(pb::AdminService::kWipeNamespace, std::bind_front(&Wipes::wipe_namespace, wipes));
  routes.add(pb::AdminService::kWipeData, std::bind_front(&Wipes::wipe_data, wipes));
}

}  // namespace kelbrant::service
