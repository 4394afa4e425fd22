// Keeps the counters of a group's coherence in step as nodes and edges are created. Nothing else
// changes them: a record that is replaced or deleted leaves them as they are.

#pragma once

#include "graph/apply/context.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

Result<> coherence_on_node_create(ApplyContext& ctx, const pb::NodeRecord& node);

// `newly_connected` are those of its nodes that had no edge before.
Result<> coherence_on_edge_create(ApplyContext& ctx, const pb::EdgeRecord& edge,
                                  int newly_connected);

}  // namespace kelbrant::graph
