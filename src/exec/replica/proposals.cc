#include "exec/replica/proposals.h"

#include <utility>

#include <fmt/core.h>

#include "wire/codec.h"
#include "wire/pb/raft.h"

namespace kelbrant::exec {

using graph::ApplyReply;

Error committed_rejection(std::string_view reason) {
  return {Error::kRejected, fmt::format("{}{}", kCommittedRejection, reason)};
}

Result<ApplyReply> to_apply_outcome(const raft::Result<raft::Applied>& applied) {
  if (!applied) return fail(applied.error());

  // An empty batch for shard 0 has no bytes, and such entries do not reach the state machine.
  if (applied->reply.empty()) return ApplyReply{applied->index, 0};
  const auto reply = wire::decode<pb::ApplyReplyMsg>(applied->reply);
  if (!reply) {
    return fail(raft::Error::raft("decode dod apply reply: " + reply.error().message()));
  }
  if (!reply->rejection.empty()) return fail(committed_rejection(reply->rejection));
  return ApplyReply{reply->applied_index, reply->effects_applied};
}

Result<> check_origin(std::span<const pb::EffectsBatch> batches, pb::WriteOrigin origin) {
  constexpr std::string_view kRefusals[] = {
      // by origin
      "ordinary raft effects proposer accepts only WRITE_ORIGIN_NORMAL",
      "pack installer accepts only WRITE_ORIGIN_PACK_INSTALL",
      "pack cleanup accepts only WRITE_ORIGIN_PACK_CLEANUP",
  };
  for (const pb::EffectsBatch& batch : batches) {
    if (batch.write_origin == origin) continue;
    return fail(Error(Error::kRejected, std::string(kRefusals[std::to_underlying(origin)])));
  }
  return {};
}

std::vector<Result<ApplyReply>> apply_in_term(const raft::RaftNode& group,
                                              std::vector<Bytes> batches, uint64_t term) {
  std::vector<raft::Awaited<raft::Applied>> answers(batches.size());
  raft::msg::ProposeRun run{.term = term};
  run.commands.reserve(batches.size());
  for (size_t i = 0; i < batches.size(); ++i) {
    run.commands.push_back({std::move(batches[i]), answers[i].reply()});
  }
  group.inbox().post(std::move(run));

  std::vector<Result<ApplyReply>> outcomes;
  outcomes.reserve(batches.size());
  for (auto& answer : answers) outcomes.push_back(to_apply_outcome(answer.wait()));
  return outcomes;
}

}  // namespace kelbrant::exec
