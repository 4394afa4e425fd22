#include "exec/replica/effects_applier.h"

#include "raft/raft_node.h"
#include "wire/codec.h"
#include "wire/pb/raft.h"

namespace kelbrant::exec {

using graph::ApplyReply;

Result<ApplyReply> to_apply_outcome(const raft::Result<raft::Applied>& applied) {
  if (!applied) return fail(applied.error());

  // An empty batch for shard 0 has no bytes, and such entries do not reach the state machine.
  if (applied->reply.empty()) return ApplyReply{applied->index, 0};
  const auto reply = wire::decode<pb::ApplyReplyMsg>(applied->reply);
  if (!reply) {
    return fail(raft::Error::raft("decode dod apply reply: " + reply.error().message()));
  }
  if (!reply->rejection.empty()) return fail(rejected(reply->rejection));
  return ApplyReply{reply->applied_index, reply->effects_applied};
}

std::vector<Result<ApplyReply>> EffectsApplier::apply_in_term(
    std::span<const pb::EffectsBatch> batches, uint64_t term) const {
  std::vector<raft::Awaited<raft::Applied>> answers(batches.size());
  raft::msg::ProposeRun run{.term = term};
  run.commands.reserve(batches.size());
  for (size_t i = 0; i < batches.size(); ++i) {
    run.commands.push_back({wire::encode(batches[i]), answers[i].reply()});
  }
  node_->inbox().post(std::move(run));

  std::vector<Result<ApplyReply>> outcomes;
  outcomes.reserve(batches.size());
  for (auto& answer : answers) outcomes.push_back(to_apply_outcome(answer.wait()));
  return outcomes;
}

uint64_t EffectsApplier::current_index() const { return node_->applied(); }
uint64_t EffectsApplier::committed_index() const { return node_->committed(); }
bool EffectsApplier::is_leader() const { return node_->is_leader(); }
uint64_t EffectsApplier::term() const { return node_->shared_status().term(); }
std::optional<uint64_t> EffectsApplier::leader() const {
  return node_->shared_status().leader_id();
}
bool EffectsApplier::has_newest_state() const { return node_->shared_status().has_newest_state(); }

Result<bool> EffectsApplier::catch_up(std::chrono::nanoseconds timeout, bool as_leader) const {
  const auto index =
      node_->read_index(timeout, as_leader ? raft::Reader::kLeader : raft::Reader::kAnyMember);
  if (index) return true;
  if (index.error().kind() == raft::Error::Kind::kReadIndexTimeout) return false;
  return fail(index.error());
}

}  // namespace kelbrant::exec
