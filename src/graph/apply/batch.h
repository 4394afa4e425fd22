// The state machine: one committed batch becomes rows, all of them or none, and byte for byte the
// same on every replica.

#pragma once

#include <cstdint>

#include "base/threads/slots.h"
#include "graph/applied.h"
#include "graph/apply/context.h"
#include "graph/apply/feed.h"
#include "graph/apply/marker.h"

namespace kelbrant::graph {

// How many threads may try out batches at the same time. Each takes as much memory as its batch
// writes, so if there may be many, those with large batches take turns.
enum class Callers : bool { kOne, kMany };

// One shard's state machine. It belongs to the thread that applies the shard's log; other threads
// may use only `preflight` and `feed`. Tests of replication override it.
class StateMachine {
 public:
  virtual ~StateMachine() = default;

  // Applies the batch and moves the marker in one transaction. After an error nothing has changed.
  // A repeated request id gets the first reply, and only the marker moves.
  virtual Result<ApplyReply> apply_committed(const Store& store, uint32_t shard,
                                             const AppliedMarker& marker,
                                             const pb::EffectsBatch& batch);

  // To be asked before a batch is proposed: applies it to what the shard holds now, and drops the
  // result. So one that is at fault, or too large, never reaches the log. It must have this write
  // origin. `apply_committed` decides again, with what other batches have changed meanwhile.
  Result<> preflight(const Store& store, uint32_t shard, const pb::EffectsBatch& batch,
                     pb::WriteOrigin origin = pb::WriteOrigin::kNormal,
                     Callers callers = Callers::kOne);

  Feed& feed() { return feed_; }

 private:
  Feed feed_;
  Slots large_trials_{1};
};

// Applies one effect, nested in `depth` mirrors.
Result<> apply_op(ApplyContext& ctx, const pb::Effect& effect, uint64_t depth);

}  // namespace kelbrant::graph
