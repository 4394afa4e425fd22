// Looks once a minute which groups of a shard have something to dream about.

#include <chrono>

#include "base/threads/periodic_thread.h"
#include "dream/scheduler.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> start_schedulers(Node& node) {
  const auto limits = node.handles.find<inference::InferenceLimits>();
  if (!limits) return {};  // nobody works on dreams here
  const auto policies = node.handles.require<const dream::DreamPolicies>();
  for (const auto& engine : node.shards) {
    node.keep<PeriodicThread>(
        "kelbrant-dream-scheduler",
        [engine, scheduler = dream::DreamScheduler(engine, policies, limits)] mutable {
          if (engine->applier().is_leader()) scheduler.schedule_once();
          return std::chrono::minutes(1);
        },
        "spawn dream scheduler thread");
  }
  return {};
}

}  // namespace

StepFile dream_schedulers_step() {
  return {Step::kDreamSchedulers, Runs::kInClusters, start_schedulers};
}

}  // namespace kelbrant::node
