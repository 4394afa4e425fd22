// Keeps requests from leaving traces for ever.

#include <chrono>

#include <fmt/core.h>

#include "base/threads/periodic_thread.h"
#include "cluster/janitor.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> start_janitors(Node& node) {
  for (const auto& engine : node.shards) {
    node.keep<PeriodicThread>(fmt::format("kelbrant-janitor-{}", engine->shard()),
                              [janitor = cluster::Janitor(engine)] mutable {
                                janitor.run_once();
                                return std::chrono::seconds(10);
                              });
  }
  return {};
}

}  // namespace

StepFile janitors_step() { return {Step::kStatisticsFlush, Runs::kEverywhere, start_janitors}; }

}  // namespace kelbrant::node
