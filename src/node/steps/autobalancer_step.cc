// Looks for overloaded shards, unless the user has said not to.

#include "meta/control/autobalancer.h"
#include "meta/meta_group.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> start_autobalancer(Node& node) {
  if (node.config.cluster.no_auto_balance) return {};
  node.keep<meta::Autobalancer>(node.handles.require<meta::MetaHandle>(),
                                node.handles.require<meta::MetaGroup>()->store);
  return {};
}

}  // namespace

StepFile autobalancer_step() {
  return {Step::kAutobalancer, Runs::kInClusters, start_autobalancer};
}

}  // namespace kelbrant::node
