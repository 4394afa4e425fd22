// Edges between shards. The source's shard owns the edge; what the target's shard must know of it
// waits in the outbox as a `MirrorOut`, and lands there as an effect like any other.

#pragma once

#include <string_view>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// Queues the effect for its target shard.
Result<> mirror_out(ApplyContext& ctx, const pb::MirrorOut& mirror);

// Applies one whose target is this shard, `depth` mirrors deep. Of the edges here it can change and
// delete only copies: one that this shard owns stays as it is.
Result<> apply_landed_mirror(ApplyContext& ctx, const pb::MirrorOut& mirror, uint64_t depth);

// What the shard of an edge's target must store of it, or delete.
pb::MirrorOut inverse_edge_mirror(uint32_t target_shard, const pb::EdgeRecord& edge,
                                  std::string_view etype_name);
pb::MirrorOut edge_deletion_mirror(uint32_t target_shard, const Uuid16& edge);

Result<> trim_outbox(ApplyContext& ctx, uint64_t upto_seq);

}  // namespace kelbrant::graph
