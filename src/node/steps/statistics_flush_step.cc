// Stores what searches have taught the node since the last time.

#include <chrono>

#include "base/threads/periodic_thread.h"
#include "dream/learning/learning_flush.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> start_statistics_flush(Node& node) {
  node.keep<PeriodicThread>(
      "kelbrant-flush-drainer",
      [flush = dream::LearningFlush{.shards = node.shards,
                                    .stats = node.handles.require<dream::StatsBuffer>(),
                                    .learning = node.handles.require<dream::SearchLearning>()}] {
        flush.run_once();
        return std::chrono::seconds(5);
      },
      "spawn flush drainer thread");
  return {};
}

}  // namespace

StepFile statistics_flush_step() {
  return {Step::kStatisticsFlush, Runs::kInClusters, start_statistics_flush};
}

}  // namespace kelbrant::node
