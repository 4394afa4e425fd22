// Where enrichment reports what it finds, and subscribers wait for it.

#include "dream/triggers/trigger_evaluator.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_trigger_evaluator(Node& node) {
  const auto evaluator = std::make_shared<dream::TriggerEvaluator>();
  node.handles.add(evaluator);
  node.handles.add<enrich::TriggerCandidateSink>(evaluator);
  return {};
}

}  // namespace

StepFile trigger_evaluator_step() {
  return {Step::kTriggerEvaluator, Runs::kInClusters, offer_trigger_evaluator};
}

}  // namespace kelbrant::node
