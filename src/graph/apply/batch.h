// The state machine: one committed batch becomes rows, all of them or none, and byte for byte the
// same on every replica.

#pragma once

#include <cstdint>

#include "graph/applied.h"
#include "graph/apply/context.h"
#include "graph/apply/feed.h"
#include "graph/apply/marker.h"

namespace kelbrant::graph {

// One shard's state machine. It belongs to the thread that applies the shard's log; other threads
// may use only `feed` and `verified`. Tests of replication override it.
class StateMachine {
 public:
  virtual ~StateMachine() = default;

  // Applies the batch and moves the marker in one transaction. After an error nothing has changed.
  // A repeated request id gets the first reply, and only the marker moves.
  virtual Result<ApplyReply> apply_committed(const Store& store, uint32_t shard,
                                             const AppliedMarker& marker,
                                             const pb::EffectsBatch& batch);

  // To be called when a snapshot has replaced the shard's rows.
  virtual void forget_all();

  Feed& feed() { return feed_; }

  // For `preflight_normal_batch`.
  IncidenceMemory& verified() { return verified_; }

 private:
  const Tokenizer tokenizer_{};
  IncidenceMemory verified_;
  Feed feed_;
};

// Applies one effect, nested in `depth` mirrors. It must have an operation.
Result<> apply_op(ApplyContext& ctx, const pb::Effect& effect, uint64_t depth);

}  // namespace kelbrant::graph
