// Proposes an effects batch to the Raft group of any shard, from any node, whichever node leads it.

#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "cluster/coordinator.h"
#include "exec/engine.h"
#include "graph/applied.h"
#include "raft/net/shard_host.h"
#include "wire/pb/effects.h"

namespace kelbrant::cluster {

class GroupProposer {
 public:
  virtual ~GroupProposer() = default;

  // Waits until the batch is committed and the leader has applied it. A rejected batch has no
  // effect; after any other failure it may still be applied. Only for `pb::WriteOrigin::kNormal`.
  virtual Result<graph::ApplyReply> propose_to_group(uint32_t shard,
                                                     const pb::EffectsBatch& batch) = 0;
};

// Any number of threads may share one.
class RaftGroupProposer final : public GroupProposer {
 public:
  RaftGroupProposer(std::shared_ptr<raft::ShardHost> host,
                    std::shared_ptr<const Coordinator> coordinator)
      : host_(std::move(host)), coordinator_(std::move(coordinator)) {}

  // Proposes on this node, or forwards the batch once if another node leads. Without a leader it
  // fails at once instead of waiting for an election.
  Result<graph::ApplyReply> propose_to_group(uint32_t shard,
                                             const pb::EffectsBatch& batch) override;

 private:
  Result<graph::ApplyReply> forward(uint32_t shard, const pb::EffectsBatch& batch);

  const std::shared_ptr<raft::ShardHost> host_;
  const std::shared_ptr<const Coordinator> coordinator_;
};

// Lets batches be proposed to the engine's shard while this node leads it, also by other nodes. The
// engine checks them first, and commits wipes itself (exec/wipe.h).
void take_batches(const std::shared_ptr<exec::Engine>& engine, const raft::ShardHost& host);

}  // namespace kelbrant::cluster
