// Tells the meta group how busy each shard is.

#include <chrono>

#include <fmt/core.h>

#include "base/threads/periodic_thread.h"
#include "cluster/load_reporter.h"
#include "meta/meta_group.h"
#include "node/bring_up.h"
#include "settings/resolver.h"

namespace kelbrant::node {
namespace {

StartResult<> start_reporters(Node& node) {
  const auto coordinator = node.handles.require<cluster::Coordinator>();
  const auto proposer = node.handles.require<meta::MetaGroup>()->proposer;
  const auto settings = node.handles.require<settings::Resolver>();
  for (const auto& engine : node.shards) {
    node.keep<PeriodicThread>(
        fmt::format("kelbrant-load-report-s{}", engine->shard()),
        [reporter = cluster::LoadReporter(engine, coordinator, proposer), settings] mutable {
          reporter.report_once();
          return std::chrono::milliseconds(settings->get_u64("server.load.report_interval_ms"));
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
