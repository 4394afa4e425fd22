// Brings each shard's leadership to the node that should have it.

#include "meta/control/leader_balancer.h"
#include "meta/control/leadership.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> start_leadership(Node& node) {
  const auto host = node.handles.require<raft::ShardHost>();
  const auto meta = node.handles.require<meta::MetaGroup>();
  for (const auto& shard : node.shards) node.keep<meta::LeaderHint>(host, meta, shard->shard());
  node.keep<meta::LeaderBalancing>(node.handles.require<meta::MetaHandle>(), meta->store);
  node.keep<meta::LeadershipRealizer>(host, meta->store);
  return {};
}

}  // namespace

StepFile leadership_step() { return {Step::kLeadership, Runs::kInClusters, start_leadership}; }

}  // namespace kelbrant::node
