// Offers the way into the group of any shard, for services and workers.

#include "cluster/group_proposer.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_group_proposer(Node& node) {
  node.handles.add<cluster::GroupProposer>(std::make_shared<cluster::RaftGroupProposer>(
      node.handles.require<raft::ShardHost>(), node.handles.require<cluster::Coordinator>()));
  return {};
}

}  // namespace

StepFile group_proposer_step() {
  return {Step::kTargetStores, Runs::kInClusters, offer_group_proposer};
}

}  // namespace kelbrant::node
