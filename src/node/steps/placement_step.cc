// Decides which nodes each shard is to be on.

#include "meta/control/placer.h"
#include "meta/meta_group.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> start_placement(Node& node) {
  node.keep<meta::Placer>(node.handles.require<meta::MetaHandle>(),
                          node.handles.require<meta::MetaGroup>()->store);
  return {};
}

}  // namespace

StepFile placement_step() { return {Step::kPlacement, Runs::kInClusters, start_placement}; }

}  // namespace kelbrant::node
