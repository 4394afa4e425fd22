// Closes the node to everybody without a right from the cluster's custodian.

#include "authz/ucan_gate.h"
#include "base/log.h"
#include "meta/meta_group.h"
#include "node/bring_up.h"
#include "raft/net/shard_host.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_gate(Node& node) {
  const ClusterConfig& cluster = node.config.cluster;
  const auto custodian = TRY(cluster.custodian_anchor());
  if (!custodian) {
    if (cluster.custodian_key) {
      log_line(
          "kelbrant serve: warning: --custodian-key without --custodian-pubkey leaves the access "
          "gate off: whoever reaches the port may do everything");
    }
    return {};
  }
  const auto meta = node.handles.require<meta::MetaGroup>();
  const auto replica = node.handles.require<raft::ShardHost>()->get(meta::kMetaShard);
  const auto revocations = std::make_shared<authz::MetaRevocations>(
      meta->store, [replica] { return replica->shared_status().is_member(); });
  node.handles.add<const edge::Gate>(std::make_shared<authz::UcanGate>(
      node.handles.require<const authz::DelegationStore>(), *custodian, revocations));
  return {};
}

}  // namespace

StepFile gate_step() { return {Step::kGate, Runs::kInClusters, offer_gate}; }

}  // namespace kelbrant::node
