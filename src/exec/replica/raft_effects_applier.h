// Proposes effects batches to the raft group of their shard, and decodes the replies.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "graph/apply/effects_applier.h"
#include "raft/raft_node.h"
#include "wire/pb/effects.h"

namespace kelbrant::exec {

// Proposes a batch to a data group. The batch must have this write origin, and the shape that the
// origin requires. The reply is an encoded `ApplyReplyMsg`.
void propose_data(const raft::RaftNode& node, const pb::EffectsBatch& batch,
                  raft::Reply<raft::Applied> reply,
                  pb::WriteOrigin origin = pb::WriteOrigin::kNormal);

// The same, but blocks until there is a reply.
raft::Result<raft::Applied> propose_data(const raft::RaftNode& node, const pb::EffectsBatch& batch,
                                         pb::WriteOrigin origin = pb::WriteOrigin::kNormal);

// Decodes what the state machine has replied to a batch.
Result<graph::ApplyReply> to_apply_outcome(const raft::Result<raft::Applied>& applied);

class RaftEffectsApplier final : public graph::EffectsApplier {
 public:
  explicit RaftEffectsApplier(std::shared_ptr<raft::RaftNode> node) : node_(std::move(node)) {}

  Result<graph::ApplyReply> apply(const pb::EffectsBatch& batch, pb::WriteOrigin origin) override;
  std::vector<Result<graph::ApplyReply>> apply_in_term(std::span<const pb::EffectsBatch> batches,
                                                       uint64_t term) override;
  uint64_t current_index() const override { return node_->applied(); }
  uint64_t committed_index() const override { return node_->committed(); }
  bool is_leader() const override { return node_->is_leader(); }
  uint64_t term() const override { return node_->shared_status().term(); }
  std::optional<uint64_t> leader() const override { return node_->shared_status().leader_id(); }
  bool has_newest_state() const override { return node_->shared_status().has_newest_state(); }
  Result<bool> catch_up(std::chrono::nanoseconds timeout, bool as_leader) override;

 private:
  const std::shared_ptr<raft::RaftNode> node_;
};

}  // namespace kelbrant::exec
