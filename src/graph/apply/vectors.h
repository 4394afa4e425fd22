// The vectors of nodes and edges, and the log of their changes that the vector indexes follow.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

Result<> set_vector(ApplyContext& ctx, const pb::SetVector& effect);
Result<> delete_vector(ApplyContext& ctx, const pb::DeleteVector& effect);

// Does nothing for an element without that vector.
Result<> delete_one_vector(ApplyContext& ctx, const Uuid16& element, uint8_t vector_kind);

// Every kind that the element has.
Result<> delete_all_vectors(ApplyContext& ctx, const Uuid16& element);

}  // namespace kelbrant::graph
