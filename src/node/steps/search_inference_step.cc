// The models that searches and `Generate` ask.

#include "node/bring_up.h"
#include "service/query/role_search_inference.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_search_inference(Node& node) {
  const auto registry = node.handles.require<inference::SharedRoleRegistry>();
  node.handles.add<exec::search::SearchInference>(
      std::make_shared<service::RoleSearchInference>(registry, node.handles.find_or(noop_sink())));
  return {};
}

}  // namespace

StepFile search_inference_step() {
  return {Step::kSearchInference, Runs::kEverywhere, offer_search_inference};
}

}  // namespace kelbrant::node
