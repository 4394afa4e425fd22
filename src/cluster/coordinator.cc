#include "cluster/coordinator.h"

#include <algorithm>
#include <map>
#include <utility>

#include <fmt/core.h>

#include "exec/engine.h"
#include "meta/routing.h"
#include "raft/leadership.h"
#include "wire/codec.h"
#include "wire/pb/query.h"

namespace kelbrant::cluster {
namespace {

std::vector<std::shared_ptr<exec::Engine>> in_order(
    std::vector<std::shared_ptr<exec::Engine>> engines) {
  INVARIANT(!engines.empty(), "a multishard coordinator needs at least one owner-shard engine");
  std::ranges::sort(engines, {}, &exec::Engine::shard);
  return engines;
}

}  // namespace

wire::Status routing_stale_status(uint64_t current_epoch) {
  pb::RoutingError error;
  error.detail.set_routing_stale({.current_epoch = current_epoch});
  return {wire::StatusCode::kFailedPrecondition,
          fmt::format("routing epoch stale; current routing epoch is {}", current_epoch),
          wire::encode(error)};
}

Coordinator::Coordinator(std::shared_ptr<exec::Engine> engine)
    : Coordinator(nullptr, nullptr, {std::move(engine)}) {}

Coordinator::Coordinator(std::shared_ptr<const meta::RoutingCache> routing,
                         std::shared_ptr<const raft::GroupLeadership> leadership,
                         std::vector<std::shared_ptr<exec::Engine>> engines)
    : engines_(in_order(std::move(engines))),
      counters_(std::make_unique<Counters[]>(engines_.size())),
      routing_(std::move(routing)),
      leadership_(std::move(leadership)) {}

// --- One shard ---

Coordinator::Route Coordinator::route(std::string_view group_id, Access access,
                                      uint64_t client_epoch) const {
  if (!routing_) return engines_.front();
  return route_owner(*routing_->current(), group_id, access, client_epoch);
}

Coordinator::Route Coordinator::route_owner(const meta::Routing& routing, std::string_view group_id,
                                            Access access, uint64_t client_epoch) const {
  const uint32_t slot = meta::slot_of(group_id);
  if ((client_epoch != 0 && client_epoch != routing.epoch()) ||
      (access == Access::kWrite && routing.is_frozen(slot))) {
    return fail(routing_stale_status(routing.epoch()));
  }
  return serving(routing, routing.shard_of(group_id));
}

Coordinator::Route Coordinator::route_content(ByteView content_id, uint64_t client_epoch) const {
  if (!routing_) return engines_.front();
  const auto routing = routing_->current();
  if (client_epoch != 0 && client_epoch != routing->epoch()) {
    return fail(routing_stale_status(routing->epoch()));
  }
  return serving(*routing, routing->content_shard(meta::slot_of(content_id)));
}

Coordinator::Route Coordinator::route_exact_shard(uint32_t shard) const {
  if (routing_) return serving(*routing_->current(), shard);
  if (engines_.front()->shard() != shard) return fail(routing_stale_status(0));
  return engines_.front();
}

Coordinator::Route Coordinator::serving(const meta::Routing& routing, uint32_t shard) const {
  if (!leadership_->is_leader(shard)) return fail(not_leader(routing, shard));
  const std::optional<size_t> place = find(shard);
  if (!place) return fail(routing_stale_status(routing.epoch()));
  return engines_[*place];
}

Error Coordinator::not_leader(const meta::Routing& routing, uint32_t shard) const {
  const std::optional<raft::NodeId> leader = find_leader(routing, shard);
  if (!leader) return exec::not_leader(0, "");
  return exec::not_leader(*leader, routing.node_address(*leader));
}

// Asks this node's replica first, since it knows a new leader before the routing table does.
std::optional<raft::NodeId> Coordinator::find_leader(const meta::Routing& routing,
                                                     uint32_t shard) const {
  const auto status = leadership_->group_status(shard);
  if (status && status->is_member) return status->leader_id;
  const auto& shards = routing.table().shards;
  const auto info = std::ranges::find(shards, shard, &pb::ShardInfo::shard_id);
  // A hint at this node is wrong, since it is not even a member. The table of a new cluster has
  // such hints before the first election.
  if (info == shards.end() || info->leader_hint == leadership_->node_id()) return std::nullopt;
  return info->leader_hint;
}

std::optional<raft::NodeId> Coordinator::leader_of(uint32_t shard) const {
  return routing_ ? find_leader(*routing_->current(), shard) : std::nullopt;
}

Coordinator::ContentPlace Coordinator::place_of_content(ByteView content_id) const {
  if (!routing_) return {engines_.front()->shard(), 0};
  const auto routing = routing_->current();
  return {routing->content_shard(meta::slot_of(content_id)), routing->epoch()};
}

// --- Several shards ---

auto Coordinator::plan_cypher(std::string_view group_id, Access access, uint64_t client_epoch) const
    -> Result<Plan> {
  if (!routing_) {
    count(engines_.front()->shard(), access);
    return Plan{engines_};
  }
  const auto routing = routing_->current();
  count(routing->shard_of(group_id), access);
  if (access == Access::kRead && group_id.empty() && routing->owner_shards().size() > 1) {
    return all_shards(*routing);
  }
  return Plan{{TRY(route_owner(*routing, group_id, access, client_epoch))}};
}

auto Coordinator::plan_search(std::span<const std::string> group_ids,
                              std::span<const uint32_t> pack_shards) const -> Result<Plan> {
  const auto routing = routing_ ? routing_->current() : nullptr;
  const bool one_group = group_ids.size() == 1;
  if (pack_shards.empty()) {
    if (!routing) return Plan{engines_};
    if (!one_group && routing->owner_shards().size() > 1) return all_shards(*routing);
    const std::string_view group_id = one_group ? std::string_view(group_ids.front()) : "";
    return Plan{{TRY(route_owner(*routing, group_id, Access::kRead, 0))}};
  }

  std::map<uint32_t, std::shared_ptr<exec::Engine>> chosen;
  if (!routing) {
    if (!group_ids.empty()) chosen.emplace(engines_.front()->shard(), engines_.front());
    for (const uint32_t shard : pack_shards) chosen.emplace(shard, TRY(route_exact_shard(shard)));
  } else {
    if (one_group) TRY(route_owner(*routing, group_ids.front(), Access::kRead, 0));
    for (const std::string& group_id : group_ids) {
      const uint32_t shard = routing->shard_of(group_id);
      chosen.emplace(shard, TRY(replica(*routing, shard)));
    }
    for (const uint32_t shard : pack_shards) {
      chosen.emplace(shard, TRY(replica(*routing, shard)));
    }
  }
  Plan plan{.is_global = true};
  for (auto& [shard, engine] : chosen) plan.shards.push_back(std::move(engine));
  return plan;
}

auto Coordinator::all_shards(const meta::Routing& routing) const -> Result<Plan> {
  Plan plan{.is_global = true};
  for (const uint32_t shard : routing.owner_shards()) {
    plan.shards.push_back(TRY(replica(routing, shard)));
  }
  return plan;
}

// The engine of this node's replica. Fails if this node has yet to join the shard's group, has left
// it, or is cut off from it: its store would lack recent writes.
Coordinator::Route Coordinator::replica(const meta::Routing& routing, uint32_t shard) const {
  if (!std::ranges::binary_search(routing.owner_shards(), shard)) {
    return fail(routing_stale_status(routing.epoch()));
  }
  const std::optional<size_t> place = find(shard);
  const auto status = leadership_->group_status(shard);
  if (place && status && status->is_current) return engines_[*place];
  return fail(Error(Error::kUnavailable,
                    fmt::format("this node holds no current replica of shard {}", shard)));
}

std::shared_ptr<exec::Engine> Coordinator::replica_of(uint32_t shard) const {
  const std::optional<size_t> place = find(shard);
  if (!place) return nullptr;
  if (leadership_) {
    const auto status = leadership_->group_status(shard);
    if (!status || !status->is_member) return nullptr;
  }
  return engines_[*place];
}

// --- The node ---

std::optional<size_t> Coordinator::find(uint32_t shard) const {
  const auto place = std::ranges::lower_bound(engines_, shard, {}, &exec::Engine::shard);
  if (place == engines_.end() || (*place)->shard() != shard) return std::nullopt;
  return place - engines_.begin();
}

// Only counts requests for shards that this node hosts.
void Coordinator::count(uint32_t shard, Access access) const {
  const std::optional<size_t> place = find(shard);
  if (!place) return;
  Counters& counters = counters_[*place];
  (access == Access::kWrite ? counters.writes : counters.reads)
      .fetch_add(1, std::memory_order_relaxed);
}

RequestCounts Coordinator::request_counts(uint32_t shard) const {
  const std::optional<size_t> place = find(shard);
  if (!place) return {};
  return {.reads = counters_[*place].reads, .writes = counters_[*place].writes};
}

std::vector<raft::GroupStatus> Coordinator::raft_group_views() const {
  std::vector<raft::GroupStatus> views;
  if (!leadership_) return views;
  for (const raft::GroupId group : leadership_->hosted_groups()) {
    if (const auto status = leadership_->group_status(group)) views.push_back(*status);
  }
  return views;
}

}  // namespace kelbrant::cluster
