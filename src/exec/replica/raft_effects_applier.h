// The way of an effects batch into its shard's group, and of the reply back.

#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "graph/apply/effects_applier.h"
#include "raft/raft_node.h"
#include "wire/pb/effects.h"

namespace kelbrant::exec {

// Proposes an ordinary batch to a data group. The reply is an encoded `ApplyReplyMsg`.
void propose_data(const raft::RaftNode& node, const pb::EffectsBatch& batch,
                  raft::Reply<raft::Applied> reply);

// The same for a caller that waits.
raft::Result<raft::Applied> propose_data(const raft::RaftNode& node, const pb::EffectsBatch& batch);

class RaftEffectsApplier final : public graph::EffectsApplier {
 public:
  explicit RaftEffectsApplier(std::shared_ptr<raft::RaftNode> node) : node_(std::move(node)) {}

  kelbrant::Result<graph::ApplyReply, graph::ApplyError> apply(
      const pb::EffectsBatch& batch) override;
  uint64_t current_index() const override { return node_->applied_sync(); }

 private:
  const std::shared_ptr<raft::RaftNode> node_;
};

}  // namespace kelbrant::exec
