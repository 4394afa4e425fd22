#include "exec/replica/raft_effects_applier.h"

#include <algorithm>

#include "wire/codec.h"
#include "wire/pb/raft.h"

namespace kelbrant::exec {
namespace {

using graph::ApplyError;
using graph::ApplyOutcome;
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

bool is_ordinary(const pb::EffectsBatch& batch) {
  return batch.write_origin == pb::WriteOrigin::kNormal;
}

ApplyError wrong_origin() {
  return ApplyError::rejected("ordinary raft effects proposer accepts only WRITE_ORIGIN_NORMAL");
}

ApplyOutcome to_outcome(const raft::Result<raft::Applied>& applied) {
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

ApplyOutcome RaftEffectsApplier::apply(const pb::EffectsBatch& batch) {
  if (!is_ordinary(batch)) return fail(wrong_origin());
  return to_outcome(propose_data(*node_, batch));
}

std::vector<ApplyOutcome> RaftEffectsApplier::apply_in_term(
    std::span<const pb::EffectsBatch> batches, uint64_t term) {
  std::vector<ApplyOutcome> outcomes;
  outcomes.reserve(batches.size());
  if (!std::ranges::all_of(batches, &is_ordinary)) {
    outcomes.assign(batches.size(), fail(wrong_origin()));
    return outcomes;
  }

  std::vector<raft::Awaited<raft::Applied>> answers(batches.size());
  raft::msg::ProposeRun run{.term = term};
  run.commands.reserve(batches.size());
  for (size_t i = 0; i < batches.size(); ++i) {
    run.commands.push_back({wire::encode(batches[i]), answers[i].reply()});
  }
  node_->inbox().post(std::move(run));
  for (auto& answer : answers) outcomes.push_back(to_outcome(answer.wait()));
  return outcomes;
}

}  // namespace kelbrant::exec
