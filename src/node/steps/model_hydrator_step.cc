#include "node/bring_up.h"
#include "service/models/hydrator.h"

namespace kelbrant::node {
namespace {

StartResult<> start_model_hydrator(Node& node) {
  const auto liveness = std::make_shared<service::LivenessCell>();
  node.handles.add(std::shared_ptr<const service::LivenessCell>(liveness));
  node.keep<service::Hydrator>(node.handles.require<const service::ModelConfig>(),
                               node.handles.require<service::SubscriptionCustody>(),
                               node.handles.find<inference::ModelWeights>(),
                               node.handles.require<inference::SharedRoleRegistry>(), liveness);
  return {};
}

}  // namespace

StepFile model_hydrator_step() {
  return {Step::kModelConfigurationHydrator, Runs::kInClusters, start_model_hydrator};
}

}  // namespace kelbrant::node
