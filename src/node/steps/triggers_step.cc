// Tells subscribers what has come close to their subjects.

#include "authz/ucan_gate.h"
#include "dream/triggers/trigger_evaluator.h"
#include "meta/meta_group.h"
#include "node/bring_up.h"
#include "raft/net/shard_host.h"

namespace kelbrant::node {
namespace {

StartResult<> start_triggers(Node& node) {
  const auto host = node.handles.require<raft::ShardHost>();
  const auto replica = host->get(meta::kMetaShard);
  const auto revocations = std::make_shared<authz::MetaRevocations>(
      node.handles.require<meta::MetaGroup>()->store,
      [replica] { return replica->shared_status().is_member(); });
  const auto is_revoked = [revocations](ByteView cid) -> std::optional<bool> {
    const auto revoked = revocations->is_revoked(cid);
    return revoked ? std::optional(*revoked) : std::nullopt;
  };
  node.keep<dream::TriggerThread>(node.handles.require<dream::TriggerEvaluator>(), node.shards,
                                  host, is_revoked);
  return {};
}

}  // namespace

StepFile triggers_step() { return {Step::kTriggers, Runs::kInClusters, start_triggers}; }

}  // namespace kelbrant::node
