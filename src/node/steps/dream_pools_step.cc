// Works on the dream jobs of each shard, in the background. What they may spend counts for the
// whole node.

#include <fmt/core.h>

#include "base/log.h"
#include "dream/operations/operations.h"
#include "dream/pool.h"
#include "node/bring_up.h"
#include "settings/startup.h"

namespace kelbrant::node {
namespace {

StartResult<> start_pools(Node& node) {
  if (settings::startup_switch("dream.ops_disable")) {
    log_line("kelbrant: dream ops (pool + scheduler) DISABLED (KELBRANT_DREAM_OPS_DISABLE)");
    return {};
  }
  const auto limits = std::make_shared<inference::InferenceLimits>();
  const auto policies = std::make_shared<const dream::DreamPolicies>(
      node.handles.require<meta::MetaGroup>(), node.handles.require<settings::Resolver>());
  node.handles.add(limits).add(policies);
  for (const auto& engine : node.shards) {
    node.keep<dream::DreamPoolThreads>(dream::DreamCollaborators{
        .node_id =
            fmt::format("dream-{}-s{}", node.config.cluster.node_id.value_or(0), engine->shard()),
        .engine = engine,
        .stages = dream::all_stages(),
        .policies = policies,
        .roles = node.handles.require<inference::SharedRoleRegistry>(),
        .model_config = node.handles.require<const inference::ReplicatedConfigVersion>(),
        .prompts = node.handles.require<inference::PromptRegistry>(),
        .limits = limits,
        .debug_sink = node.handles.find_or(noop_sink())});
  }
  return {};
}

}  // namespace

StepFile dream_pools_step() { return {Step::kDreamPools, Runs::kInClusters, start_pools}; }

}  // namespace kelbrant::node
