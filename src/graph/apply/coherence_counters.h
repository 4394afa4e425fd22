// Keeps the counters of a group's coherence in step as nodes and edges are created. Nothing else
// changes them: a record that is replaced or deleted leaves them as they are.

#pragma once

#include "graph/apply/context.h"
#include "graph/apply/elements.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

Result<> coherence_on_node_create(ApplyContext& ctx, const pb::NodeRecord& node);

// To be called before the edge's adjacency rows exist, since it looks for endpoints that have no
// edge yet.
Result<> coherence_on_edge_create(ApplyContext& ctx, const pb::EdgeRecord& edge, EdgeSide side);

}  // namespace kelbrant::graph
