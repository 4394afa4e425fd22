// The way of an effects batch into the group of any shard from any node, whichever one leads it.

#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "cluster/coordinator.h"
#include "exec/engine.h"
#include "graph/apply/effects_applier.h"
#include "raft/net/shard_host.h"
#include "wire/pb/effects.h"

namespace kelbrant::cluster {

class GroupProposer {
 public:
  virtual ~GroupProposer() = default;

  // Takes an ordinary batch, and waits until it is committed and its leader has applied it. After a
  // failure that is no rejection it may still be applied.
  virtual graph::ApplyOutcome propose_to_group(uint32_t shard, const pb::EffectsBatch& batch) = 0;
};

// Any number of threads may share one.
class RaftGroupProposer final : public GroupProposer {
 public:
  RaftGroupProposer(std::shared_ptr<raft::ShardHost> host,
                    std::shared_ptr<const Coordinator> coordinator)
      : host_(std::move(host)), coordinator_(std::move(coordinator)) {}

  // Proposes here, and if another node leads, once there. It does not wait for an election.
  graph::ApplyOutcome propose_to_group(uint32_t shard, const pb::EffectsBatch& batch) override;

 private:
  graph::ApplyOutcome forward(uint32_t shard, const pb::EffectsBatch& batch);

  const std::shared_ptr<raft::ShardHost> host_;
  const std::shared_ptr<const Coordinator> coordinator_;
};

// Has wipes of the engine's shard committed through the engine (exec/wipe.h) while this node leads
// it, also those that come from other nodes.
void commit_wipes_through(const std::shared_ptr<exec::Engine>& engine, const raft::ShardHost& host);

}  // namespace kelbrant::cluster
