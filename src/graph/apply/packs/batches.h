// The rules for batches with a pack's own write origin, which may write what ordinary ones may not.
// There are four kinds: the nodes and edges of one pack, chunks of its file, the removal of some of
// these, and the end of the removal, which proves that nothing is left.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

// Checks the batch by itself and against the shard's rows, before any of its effects is applied.
Result<> check_pack_batch(const ShardView& at, const pb::EffectsBatch& batch);

}  // namespace kelbrant::graph
