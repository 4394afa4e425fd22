#include "cluster/group_proposer.h"

#include <string>

#include <fmt/core.h>

#include "exec/replica/raft_effects_applier.h"

namespace kelbrant::cluster {

using graph::ApplyError;
using graph::ApplyOutcome;

ApplyOutcome RaftGroupProposer::propose_to_group(uint32_t shard, const pb::EffectsBatch& batch) {
  if (batch.write_origin != pb::WriteOrigin::kNormal) {
    return fail(
        ApplyError::rejected("ordinary raft group proposer accepts only WRITE_ORIGIN_NORMAL"));
  }
  const auto applied = host_->propose(shard, pb::RaftCommand::effects(batch));
  using Kind = raft::DodError::Kind;
  const bool is_elsewhere = !applied && (applied.error().kind() == Kind::kNotLeader ||
                                         applied.error().kind() == Kind::kGroupNotHosted);
  return is_elsewhere ? forward(shard, batch) : exec::to_apply_outcome(applied);
}

ApplyOutcome RaftGroupProposer::forward(uint32_t shard, const pb::EffectsBatch& batch) {
  const std::optional<raft::NodeId> leader = coordinator_->leader_of(shard);
  if (!leader || *leader == host_->node_id()) {
    return fail(ApplyError::consensus(fmt::format("no leader known for group {}", shard)));
  }
  const auto answer = host_->forward_write(*leader, shard, pb::RaftCommand::effects(batch));
  if (!answer) {
    const std::string& text = answer.error().text;
    if (text.starts_with(raft::kCommittedRejection)) {
      return fail(ApplyError::rejected(text.substr(raft::kCommittedRejection.size())));
    }
    return fail(ApplyError::consensus(answer.error().message()));
  }
  const pb::ApplyReplyMsg* const reply = answer->reply.apply();
  if (!reply) return fail(ApplyError::consensus("a batch was answered like a meta command"));
  return graph::ApplyReply{reply->applied_index, reply->effects_applied};
}

}  // namespace kelbrant::cluster
