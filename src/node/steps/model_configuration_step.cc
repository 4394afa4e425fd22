// What the users of language models share: the cluster's configuration of them, and the registry
// that says which one serves which role on this node.

#include "inference/role_registry.h"
#include "node/bring_up.h"
#include "service/models/model_config.h"
#include "service/models/subscription_custody.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_model_configuration(Node& node) {
  const auto meta = node.handles.find<meta::MetaGroup>();
  const auto config = std::make_shared<const service::ModelConfig>(meta);
  node.handles.add(config)
      .add(std::shared_ptr<const inference::ReplicatedConfigVersion>(config))
      .add(std::make_shared<inference::SharedRoleRegistry>());
  if (meta) node.handles.add(std::make_shared<service::SubscriptionCustody>(config));
  return {};
}

}  // namespace

StepFile model_configuration_step() {
  return {Step::kAppliedModelConfiguration, Runs::kEverywhere, offer_model_configuration};
}

}  // namespace kelbrant::node
