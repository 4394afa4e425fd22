// Tells the meta group how busy each shard is.

#include <algorithm>
#include <chrono>

#include <fmt/core.h>

#include "base/threads/periodic_thread.h"
#include "cluster/load_reporter.h"
#include "meta/meta_group.h"
#include "node/bring_up.h"
#include "settings/resolver.h"

namespace kelbrant::node {
namespace {

constexpr uint64_t kIntervalMs = 10'000;
constexpr uint64_t kLongestIntervalMs = 600'000;

StartResult<> start_reporters(Node& node) {
  const auto coordinator = node.handles.require<cluster::Coordinator>();
  const auto proposer = node.handles.require<meta::MetaGroup>()->proposer;
  const auto settings = node.handles.require<settings::Resolver>();
  for (const auto& engine : node.shards) {
    node.keep<PeriodicThread>(
        fmt::format("kelbrant-load-report-s{}", engine->shard()),
        [reporter = cluster::LoadReporter(engine, coordinator, proposer), settings] mutable {
          reporter.report_once();
          const uint64_t interval =
              settings->get_u64("server.load.report_interval_ms", kIntervalMs);
          return std::chrono::milliseconds(std::clamp<uint64_t>(interval, 1, kLongestIntervalMs));
        },
        "spawn load reporter thread");
  }
  return {};
}

}  // namespace

StepFile load_reporters_step() {
  return {Step::kLoadReporters, Runs::kInClusters, start_reporters};
}

}  // namespace kelbrant::node
