// The reviewers of this node. They are registered while it runs.

#include "enrich/stages/reviews.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_reviewers(Node& node) {
  node.handles.add(std::make_shared<enrich::ReviewerRegistry>());
  return {};
}

}  // namespace

StepFile reviewers_step() { return {Step::kAdminService, Runs::kEverywhere, offer_reviewers}; }

}  // namespace kelbrant::node
