// Nodes and edges with every row that is derived from them: labels, ranges, words, adjacency,
// incidence, references, vectors and counters. Storing is an upsert; what changes is computed from
// the stored record and the new one.

#pragma once

#include <optional>
#include <set>
#include <string_view>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// Which side of an edge a write brings: the one that its source's shard stores, or the copy for the
// shard of its target.
enum class EdgeSide : bool { kOwn, kLandedMirror };

Result<> put_node(ApplyContext& ctx, const pb::NodeRecord& node);

// An edge whose local endpoint is missing is reported and skipped, and the batch goes on.
Result<> put_edge(ApplyContext& ctx, const pb::EdgeRecord& edge, EdgeSide side);

// Deleting what is not there does nothing. Without `detach` a node's edges stay as they are.
Result<> delete_node(ApplyContext& ctx, const pb::DeleteNode& effect);
Result<> delete_edge(ApplyContext& ctx, const pb::DeleteEdge& effect);

// What stays of a deleted edge. Wipes leave nothing.
enum class Remains : bool { kNothing, kHistory };
// Returns whether there was such an edge.
Result<bool> delete_edge_by_uuid(ApplyContext& ctx, const Uuid16& edge,
                                 Remains remains = Remains::kHistory);

// Gives the winner of a merge the group's unique entity names that the losers hold.
Result<> repoint_unique_entity_rows(ApplyContext& ctx, std::string_view group_id,
                                    const std::set<Uuid16>& losers, const Uuid16& winner);

}  // namespace kelbrant::graph
