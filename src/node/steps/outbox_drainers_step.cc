// Delivers the copies of edges that lead to other shards.

#include <chrono>
#include <memory>

#include <fmt/core.h>

#include "base/threads/periodic_thread.h"
#include "cluster/outbox_drainer.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> start_drainers(Node& node) {
  const auto coordinator = node.handles.require<cluster::Coordinator>();
  const auto proposer = node.handles.require<cluster::GroupProposer>();
  for (const auto& engine : node.shards) {
    node.keep<PeriodicThread>(
        fmt::format("kelbrant-dod-outbox-drainer-{}", engine->shard()),
        [drainer = std::make_unique<cluster::OutboxDrainer>(engine, coordinator, proposer)] {
          drainer->run_once();
          return std::chrono::milliseconds(200);
        },
        "spawn dod outbox drainer thread");
  }
  return {};
}

}  // namespace

StepFile outbox_drainers_step() {
  return {Step::kOutboxDrainers, Runs::kInClusters, start_drainers};
}

}  // namespace kelbrant::node
