// The gate in front of every effect: records of an installed pack belong to the pack, so an
// ordinary batch that would create, change or remove one is refused. Only batches with a pack's own
// write origin may.
//
// Whatever the origin, the gate checks the form of the effect, and that the incidence rows it
// relies on agree with the records. It writes nothing.

#pragma once

#include <cstdint>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// The effect is nested in `depth` mirrors. Fails with `ImmutablePackRecord`, or with what is wrong
// with the effect or with the rows that it touches.
Result<> authorize_graph_mutation_at_depth(ApplyContext& ctx, const pb::Effect& effect,
                                           uint64_t depth);

// How deep an effect may be nested in mirrors.
inline constexpr uint64_t kMaxMirrorDepth = 8;

}  // namespace kelbrant::graph
