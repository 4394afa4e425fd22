// Which edges touch a node, and which sides of an edge this shard holds: the adjacency rows, and
// for each node a summary of them in `g_edge_incidence`. A deletion or a merge lists a node's edges
// by its adjacency rows. An incomplete list would leave edges behind, so it is compared with the
// summary.

#pragma once

#include <vector>

#include "graph/apply/context.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

struct EdgeSides {
  storage::RoleSet roles;  // that this shard holds
  storage::EdgeEnds ends;

  bool operator==(const EdgeSides&) const = default;
};

// Write or delete the rows of each side that is held here, with its share of the node's summary. A
// deletion must get the stored sides, and restores the summaries exactly.
Result<> put_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides);
Result<> delete_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides);

// Of a stored edge. Fails if they do not agree with its record.
Result<EdgeSides> stored_edge_sides(ApplyContext& ctx, const pb::EdgeRecord& edge);

// Whether an edge on this shard touches the node. Costs one read, however many there are.
Result<bool> has_incident_edges(ApplyContext& ctx, const Uuid16& node);

// The edges on this shard that touch the node, each once, in the order of their uuids. Fails if
// they do not agree with the node's summary.
Result<std::vector<Uuid16>> incident_edges(ApplyContext& ctx, const Uuid16& node);

}  // namespace kelbrant::graph
