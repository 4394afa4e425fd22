// Which edges touch a node, and which sides of an edge this shard holds: the rows of
// `g_edge_incidence` and the adjacency rows. They let a deletion or a merge list a node's edges by
// prefix. An incomplete list would leave edges behind, so the reads below first prove that the rows
// agree with each other. Damage is `Malformed`.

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

// Of a stored edge. Checks that they agree with its record, and that each has both its rows.
Result<EdgeSides> stored_edge_sides(ApplyContext& ctx, const pb::EdgeRecord& edge);

// Whether an edge on this shard touches the node. Costs one read, however many there are.
Result<bool> has_incident_edges(ApplyContext& ctx, const Uuid16& node);

// The edges on this shard that touch the node, each once, in the order of their uuids. Fails if
// they do not agree with the node's summary.
Result<std::vector<Uuid16>> incident_edges(ApplyContext& ctx, const Uuid16& node);

}  // namespace kelbrant::graph
