// Effects by which dreams set single attributes of nodes and edges: the degradation tier, and the
// Hebbian weight of edges between elements that are used together. Only the record changes, none of
// its indexes.

#pragma once

#include "graph/apply/context.h"
#include "graph/attributes.h"

namespace kelbrant::graph {

// The element must exist.
Result<> degrade_element(ApplyContext& ctx, const pb::DegradeElement& effect);

// Does nothing for an edge that has gone.
Result<> put_hebbian_weight(ApplyContext& ctx, const pb::PutHebbianWeight& effect);

// An edge's weight; 0 if it has none, or none that is a finite float.
float hebbian_weight_of(const Attributes& attributes);

}  // namespace kelbrant::graph
