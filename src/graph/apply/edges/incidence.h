// Which edges touch a node, and which sides of an edge this shard holds: the rows of
// `g_edge_incidence`. They let a deletion or a wipe list a node's edges by prefix. Since whoever
// trusts an incomplete list leaves edges behind, two checks prove first that the rows agree with
// each other. Damage is `Malformed`, and a store from before these rows is `UpgradeRequired`.

#pragma once

#include "base/function_ref.h"
#include "graph/apply/context.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// The manifest of the edge and, for each side held here, its rows and its place in the summary of
// the endpoint. Deleting takes what is stored and restores the summaries byte for byte.
Result<> put_edge_incidence_rows(ApplyContext& ctx, const Uuid16& edge,
                                 const keys::EdgeIncidence& incidence);
Result<> delete_edge_incidence_rows(ApplyContext& ctx, const Uuid16& edge,
                                    const keys::EdgeIncidence& incidence);

// The same together with the edge's adjacency rows.
Result<> put_edge_sides(ApplyContext& ctx, const Uuid16& edge, const keys::EdgeIncidence& sides);
Result<> delete_edge_sides(ApplyContext& ctx, const Uuid16& edge, const keys::EdgeIncidence& sides);

// A stored edge's manifest agrees with its record. Returns the sides that this shard holds.
Result<storage::RoleSet> validate_edge_manifest(ApplyContext& ctx, const pb::EdgeRecord& edge);

// The same, and every row derived from a stored edge's ends is in place, and no other.
Result<storage::RoleSet> validate_edge_incidence_exact(ApplyContext& ctx,
                                                       const pb::EdgeRecord& edge);

// The node's summary is that of its endpoint rows. They are read and charged once a batch at most,
// however many edges it adds to the node; `ctx.verified` mostly saves reading them at all.
Result<> validate_endpoint_incidence_summary(ApplyContext& ctx, const Uuid16& node);

// Whether an edge has the node at either end here. One read, also where many edges have been.
Result<bool> has_incident_edges(ApplyContext& ctx, const Uuid16& node);

// The edges that have the node at either end here, after that check; a self-loop comes twice. The
// visitor may delete what it is shown.
Result<> for_each_incident_edge(ApplyContext& ctx, const Uuid16& node,
                                FunctionRef<Result<>(const Uuid16& edge)> visit);

}  // namespace kelbrant::graph
