// Keeps the models that run on the node itself in its data directory, and its processor time for
// them within the node's budget.

#include "inference/local/model_cache.h"
#include "inference/local/processor.h"
#include "node/bring_up.h"
#include "storage/budget.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_local_models(Node& node) {
  inference::Processor::set_global_threads(storage::CpuBudget::global().cores());
  node.handles.add<inference::ModelWeights>(
      std::make_shared<inference::ModelCache>(node.config.data_dir + "/models"));
  return {};
}

}  // namespace

StepFile local_models_step() {
  return {Step::kAppliedModelConfiguration, Runs::kEverywhere, offer_local_models};
}

}  // namespace kelbrant::node
