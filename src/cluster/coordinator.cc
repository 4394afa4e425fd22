#include "cluster/coordinator.h"

#include <algorithm>
#include <map>

#include <fmt/core.h>

#include "wire/codec.h"
#include "wire/pb/query.h"

namespace kelbrant::cluster {
namespace {

// The client, or whoever mounted the pack, has an outdated view of the cluster.
wire::Status routing_stale_status(uint64_t epoch) {
  pb::RoutingError error;
  error.detail.set_routing_stale({.current_epoch = epoch});
  return {.code = wire::StatusCode::kFailedPrecondition,
          .text = fmt::format("routing epoch stale; current routing epoch is {}", epoch),
          .details = wire::encode(error)};
}

}  // namespace

kelbrant::Result<Coordinator::SearchPlan, wire::Status> Coordinator::plan_search(
    std::span<const std::string> group_ids, std::span<const uint32_t> pack_shards) const {
  const auto served = shards();
  if (pack_shards.empty()) {
    if (group_ids.size() != 1 && served.size() > 1) return SearchPlan{served, true};
    const std::string group_id = group_ids.size() == 1 ? group_ids.front() : std::string();
    return SearchPlan{{TRY(route(group_id, Access::kRead))}, false};
  }
  std::map<uint32_t, std::shared_ptr<exec::Engine>> chosen;
  for (const std::string& group_id : group_ids) {
    const auto engine = TRY(route(group_id, Access::kRead));
    chosen.emplace(engine->shard(), engine);
  }
  for (const uint32_t shard : pack_shards) {
    const auto engine = std::ranges::find(served, shard, &exec::Engine::shard);
    if (engine == served.end()) return fail(routing_stale_status(0));
    chosen.emplace(shard, *engine);
  }
  SearchPlan plan{.is_global = true};
  for (const auto& [shard, engine] : chosen) plan.shards.push_back(engine);
  return plan;
}

}  // namespace kelbrant::cluster
