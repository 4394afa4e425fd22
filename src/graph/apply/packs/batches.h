// The rules for batches with a pack's own write origin, which may write what ordinary ones may not.
// There are three kinds: the nodes and edges of one pack, chunks of its file, and the removal of
// some of these. Each must pass both checks before any of its effects is applied.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

// Checks the batch by itself.
Result<> validate_privileged_batch_shape(const pb::EffectsBatch& batch);

// Checks a batch whose shape is valid against the shard's rows.
Result<> validate_privileged_batch_state(rivize::Txn& txn, const Store& store, uint32_t shard,
                                         const pb::EffectsBatch& batch);

}  // namespace kelbrant::graph
