// Which edges touch a node, and which sides of an edge this shard holds: the rows of
// `g_edge_incidence`. They let a deletion or a wipe list a node's edges by prefix. An incomplete
// list would leave edges behind, so the checks below first prove that the rows agree with each
// other. Damage is `Malformed`, and a store from before these rows is `UpgradeRequired`.

#pragma once

#include "base/function_ref.h"
#include "graph/apply/context.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// Write or delete the edge's manifest and, for each side held here, its rows and its share of the
// endpoint's summary. A deletion must get the stored incidence, and restores the summaries exactly.
Result<> put_edge_incidence_rows(ApplyContext& ctx, const Uuid16& edge,
                                 const keys::EdgeIncidence& incidence);
Result<> delete_edge_incidence_rows(ApplyContext& ctx, const Uuid16& edge,
                                    const keys::EdgeIncidence& incidence);

// The same together with the edge's adjacency rows.
Result<> put_edge_sides(ApplyContext& ctx, const Uuid16& edge, const keys::EdgeIncidence& sides);
Result<> delete_edge_sides(ApplyContext& ctx, const Uuid16& edge, const keys::EdgeIncidence& sides);

// Checks a stored edge's manifest against its record. Returns the sides that this shard holds.
Result<storage::RoleSet> validate_edge_manifest(ApplyContext& ctx, const pb::EdgeRecord& edge);

// Checks also that exactly those rows exist that are derived from the edge's ends.
Result<storage::RoleSet> validate_edge_incidence_exact(ApplyContext& ctx,
                                                       const pb::EdgeRecord& edge);

// Checks the node's summary against its endpoint rows. They are read and charged at most once a
// batch, however many edges it adds to the node; `ctx.verified` mostly saves reading them at all.
Result<> validate_endpoint_incidence_summary(ApplyContext& ctx, const Uuid16& node);

// Whether an edge on this shard touches the node. Costs one read, however many edges were deleted.
Result<bool> has_incident_edges(ApplyContext& ctx, const Uuid16& node);

// Validates the node's summary, then visits the edges on this shard that touch the node; a
// self-loop comes twice. The visitor may delete the edge.
Result<> for_each_incident_edge(ApplyContext& ctx, const Uuid16& node,
                                FunctionRef<Result<>(const Uuid16& edge)> visit);

}  // namespace kelbrant::graph
