// Moves the members of this node's Raft groups to where the cluster wants them.

#include "meta/control/membership.h"
#include "meta/meta_group.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> start_membership(Node& node) {
  const auto host = node.handles.require<raft::ShardHost>();
  const auto meta = node.handles.require<meta::MetaGroup>();
  for (const raft::GroupId group : host->hosted_groups()) {
    node.keep<meta::MembershipReconciler>(host, meta->store, group);
  }
  return {};
}

}  // namespace

StepFile membership_step() { return {Step::kMembership, Runs::kInClusters, start_membership}; }

}  // namespace kelbrant::node
