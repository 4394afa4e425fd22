// The rules for batches with a pack's own write origin, which may write what ordinary ones may not.
// There are three kinds: the nodes and edges of one pack, chunks of its file, and the removal of
// some of these.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

// Checks the batch by itself and against the shard's rows, before any of its effects is applied.
Result<> check_pack_batch(rivize::Txn& txn, const Store& store, uint32_t shard,
                          const pb::EffectsBatch& batch);

}  // namespace kelbrant::graph
