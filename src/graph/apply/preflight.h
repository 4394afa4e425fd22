// Checks a batch before it is proposed, against what the shard holds now, so that nearly every
// batch at fault is refused here and never reaches the log. Nothing is written. Passing is no
// promise: the state machine checks again, with what other batches have changed meanwhile.

#pragma once

#include <cstdint>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// For ordinary batches. `verified` should be that of the shard's state machine: with an empty one,
// the check of a new edge reads all edges of its endpoints.
Result<> preflight_normal_batch(const Store& store, uint32_t shard, const pb::EffectsBatch& batch,
                                IncidenceMemory& verified);

// For a pack's batches, which must have this write origin.
Result<> preflight_pack_batch(const Store& store, uint32_t shard, const pb::EffectsBatch& batch,
                              pb::WriteOrigin origin);

}  // namespace kelbrant::graph
