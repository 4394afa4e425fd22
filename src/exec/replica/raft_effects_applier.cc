#include "exec/replica/raft_effects_applier.h"

#include "wire/codec.h"
#include "wire/pb/raft.h"

namespace kelbrant::exec {
namespace {

using graph::ApplyError;
using raft::DodError;

ApplyError to_apply_error(const DodError& error) {
  switch (error.kind()) {
    case DodError::Kind::kNotLeader:
    case DodError::Kind::kSteppedDown:
      return ApplyError::lost_leadership();
    case DodError::Kind::kGroupNotHosted:
      return ApplyError::stale_routing();
    default:
      return ApplyError::consensus(error.message());
  }
}

}  // namespace

void propose_data(const raft::RaftNode& node, const pb::EffectsBatch& batch,
                  raft::Reply<raft::Applied> reply) {
  if (node.is_meta_group()) {
    reply.send(fail(DodError::rejected("Effects command cannot target a non-data group")));
  } else if (batch.write_origin != pb::WriteOrigin::kNormal) {
    reply.send(fail(DodError::rejected("ordinary data proposal rejects privileged write origin")));
  } else {
    node.inbox().post(raft::msg::Propose{wire::encode(batch), std::move(reply)});
  }
}

raft::Result<raft::Applied> propose_data(const raft::RaftNode& node,
                                         const pb::EffectsBatch& batch) {
  raft::Awaited<raft::Applied> answer;
  propose_data(node, batch, answer.reply());
  return answer.wait();
}

kelbrant::Result<graph::ApplyReply, ApplyError> RaftEffectsApplier::apply(
    const pb::EffectsBatch& batch) {
  if (batch.write_origin != pb::WriteOrigin::kNormal) {
    return fail(
        ApplyError::rejected("ordinary raft effects proposer accepts only WRITE_ORIGIN_NORMAL"));
  }
  const raft::Result<raft::Applied> applied = propose_data(*node_, batch);
  if (!applied) return fail(to_apply_error(applied.error()));

  // A batch of shard 0 with nothing in it has no bytes, and so is not shown to the state machine.
  if (applied->reply.empty()) return graph::ApplyReply{applied->index, 0};
  const auto reply = wire::decode<pb::ApplyReplyMsg>(applied->reply);
  if (!reply) {
    return fail(ApplyError::consensus("decode dod apply reply: " + reply.error().message()));
  }
  if (!reply->rejection.empty()) return fail(ApplyError::rejected(reply->rejection));
  return graph::ApplyReply{reply->applied_index, reply->effects_applied};
}

}  // namespace kelbrant::exec
