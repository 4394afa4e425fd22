// Edges between shards. The source's shard owns the edge; the target's shard keeps a copy. Changes
// to the copy go through the outbox as `MirrorOut` effects.

#pragma once

#include <string_view>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// Fails unless the mirror has an effect, and is nested in few enough others.
Result<> check_mirror(const pb::MirrorOut& mirror, uint64_t depth);

// Fails if the target shard would refuse the effect for its form, or if it would change records of
// a pack. Once queued, nobody would learn of it. The effect is nested in `depth` mirrors.
Result<> check_mirrored(ApplyContext& ctx, const pb::Effect& effect, uint64_t depth);

// Queues the effect for its target shard.
Result<> mirror_out(ApplyContext& ctx, const pb::MirrorOut& mirror);

// Applies a mirror that was sent to this shard, nested in `depth` others. It can change and delete
// only copies, never an edge that this shard owns.
Result<> apply_landed_mirror(ApplyContext& ctx, const pb::MirrorOut& mirror, uint64_t depth);

// The mirrors that store or delete the copy of an edge on its target's shard.
pb::MirrorOut inverse_edge_mirror(uint32_t target_shard, const pb::EdgeRecord& edge,
                                  std::string_view etype_name);
pb::MirrorOut edge_deletion_mirror(uint32_t target_shard, const Uuid16& edge);

Result<> trim_outbox(ApplyContext& ctx, uint64_t upto_seq);

}  // namespace kelbrant::graph
