#include "exec/replica/raft_effects_applier.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "graph/apply/packs/batches.h"
#include "wire/codec.h"
#include "wire/pb/raft.h"

namespace kelbrant::exec {
namespace {

// The rules for proposals of one write origin, and the texts of their errors.
struct Boundary {
  pb::WriteOrigin origin;
  std::string_view wrong_group;
  std::string_view wrong_origin;           // what the group answers
  std::string_view wrong_origin_of_apply;  // what the effects applier answers, before it asks

  bool admits(const pb::EffectsBatch& batch) const { return batch.write_origin == origin; }
  Error refusal() const { return graph::rejected(std::string(wrong_origin_of_apply)); }
};

constexpr Boundary kOrdinary{
    .origin = pb::WriteOrigin::kNormal,
    .wrong_group = "Effects command cannot target a non-data group",
    .wrong_origin = "ordinary data proposal rejects privileged write origin",
    .wrong_origin_of_apply = "ordinary raft effects proposer accepts only WRITE_ORIGIN_NORMAL",
};
constexpr Boundary kPackInstall{
    .origin = pb::WriteOrigin::kPackInstall,
    .wrong_group = "Pack install command cannot target a non-data group",
    .wrong_origin = "pack install proposal requires WRITE_ORIGIN_PACK_INSTALL",
    .wrong_origin_of_apply = "pack installer accepts only WRITE_ORIGIN_PACK_INSTALL",
};
constexpr Boundary kPackCleanup{
    .origin = pb::WriteOrigin::kPackCleanup,
    .wrong_group = "Pack cleanup command cannot target a non-data group",
    .wrong_origin = "pack cleanup proposal requires WRITE_ORIGIN_PACK_CLEANUP",
    .wrong_origin_of_apply = "pack cleanup accepts only WRITE_ORIGIN_PACK_CLEANUP",
};

const Boundary& boundary_of(pb::WriteOrigin origin) {
  switch (origin) {
    case pb::WriteOrigin::kPackInstall:
      return kPackInstall;
    case pb::WriteOrigin::kPackCleanup:
      return kPackCleanup;
    default:
      return kOrdinary;
  }
}

Result<> check_shape(const Boundary& boundary, const pb::EffectsBatch& batch) {
  if (boundary.origin == pb::WriteOrigin::kNormal) return {};
  return graph::validate_privileged_batch_shape(batch);
}

}  // namespace

Result<graph::ApplyReply> to_apply_outcome(const raft::Result<raft::Applied>& applied) {
  if (!applied) return fail(applied.error());

  // An empty batch for shard 0 has no bytes, and such entries do not reach the state machine.
  if (applied->reply.empty()) return graph::ApplyReply{applied->index, 0};
  const auto reply = wire::decode<pb::ApplyReplyMsg>(applied->reply);
  if (!reply) {
    return fail(raft::Error::raft("decode dod apply reply: " + reply.error().message()));
  }
  if (!reply->rejection.empty()) return fail(graph::rejected(reply->rejection));
  return graph::ApplyReply{reply->applied_index, reply->effects_applied};
}

void propose_data(const raft::RaftNode& node, const pb::EffectsBatch& batch,
                  raft::Reply<raft::Applied> reply, pb::WriteOrigin origin) {
  const Boundary& boundary = boundary_of(origin);
  if (node.is_meta_group()) {
    reply.send(fail(raft::Error::rejected(std::string(boundary.wrong_group))));
  } else if (!boundary.admits(batch)) {
    reply.send(fail(raft::Error::rejected(std::string(boundary.wrong_origin))));
  } else if (const auto shape = check_shape(boundary, batch); !shape) {
    reply.send(fail(raft::Error::rejected(shape.error().message())));
  } else {
    node.inbox().post(raft::msg::Propose{wire::encode(batch), std::move(reply)});
  }
}

raft::Result<raft::Applied> propose_data(const raft::RaftNode& node, const pb::EffectsBatch& batch,
                                         pb::WriteOrigin origin) {
  raft::Awaited<raft::Applied> answer;
  propose_data(node, batch, answer.reply(), origin);
  return answer.wait();
}

Result<graph::ApplyReply> RaftEffectsApplier::apply(const pb::EffectsBatch& batch,
                                                    pb::WriteOrigin origin) {
  const Boundary& boundary = boundary_of(origin);
  if (!boundary.admits(batch)) return fail(boundary.refusal());
  TRY(check_shape(boundary, batch));
  return to_apply_outcome(propose_data(*node_, batch, origin));
}

Result<bool> RaftEffectsApplier::catch_up(std::chrono::nanoseconds timeout, bool as_leader) {
  const auto index =
      node_->read_index(timeout, as_leader ? raft::Reader::kLeader : raft::Reader::kAnyMember);
  if (index) return true;
  if (index.error().kind() == raft::Error::Kind::kReadIndexTimeout) return false;
  return fail(index.error());
}

std::vector<Result<graph::ApplyReply>> RaftEffectsApplier::apply_in_term(
    std::span<const pb::EffectsBatch> batches, uint64_t term) {
  std::vector<Result<graph::ApplyReply>> outcomes;
  outcomes.reserve(batches.size());
  if (!std::ranges::all_of(batches, [](auto& batch) { return kOrdinary.admits(batch); })) {
    outcomes.assign(batches.size(), fail(kOrdinary.refusal()));
    return outcomes;
  }

  std::vector<raft::Awaited<raft::Applied>> answers(batches.size());
  raft::msg::ProposeRun run{.term = term};
  run.commands.reserve(batches.size());
  for (size_t i = 0; i < batches.size(); ++i) {
    run.commands.push_back({wire::encode(batches[i]), answers[i].reply()});
  }
  node_->inbox().post(std::move(run));
  for (auto& answer : answers) outcomes.push_back(to_apply_outcome(answer.wait()));
  return outcomes;
}

}  // namespace kelbrant::exec
