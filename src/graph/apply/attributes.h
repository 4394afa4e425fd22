// Single attributes of stored nodes and edges that dreams set: the tier of what fades, and the
// weight between what is used together. Only the record changes, none of its indexes.

#pragma once

#include "graph/apply/context.h"
#include "graph/attributes.h"

namespace kelbrant::graph {

// The element must exist.
Result<> degrade_element(ApplyContext& ctx, const pb::DegradeElement& effect);

// Does nothing for an edge that has gone.
Result<> put_hebbian_weight(ApplyContext& ctx, const pb::PutHebbianWeight& effect);

// Of an edge; 0 if it has none, or none that is a finite float.
float hebbian_weight_of(const Attributes& attributes);

}  // namespace kelbrant::graph
