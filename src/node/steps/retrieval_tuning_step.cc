// Lets people change how searches work while the node runs.

#include <chrono>

#include "base/threads/periodic_thread.h"
#include "node/bring_up.h"
#include "node/retrieval_tuning.h"

namespace kelbrant::node {
namespace {

StartResult<> watch_retrieval_tuning(Node& node) {
  const auto settings = node.handles.require<settings::Resolver>();
  node.keep<PeriodicThread>(
      "kelbrant-retrieval-tuning",
      [settings, engines = node.shards] {
        apply_tuning(*settings, engines);
        return std::chrono::seconds(1);
      },
      "spawn retrieval-tuning settings watcher");
  return {};
}

}  // namespace

StepFile retrieval_tuning_step() {
  return {Step::kRetrievalTuning, Runs::kEverywhere, watch_retrieval_tuning};
}

}  // namespace kelbrant::node
