// Which edges touch a node, which sides of an edge this shard holds, and which edges were deleted:
// the rows of `g_edge_incidence`, written and checked together with the adjacency rows. Deletions
// and merges list a node's edges by them. A row too few would leave an edge behind for ever, so the
// rows are compared with each other before they are trusted. Nobody else writes them.

#pragma once

#include <vector>

#include "base/function_ref.h"
#include "graph/apply/context.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// The sides that this shard holds, and what the edge connects.
using EdgeSides = keys::EdgeIncidence;

// Write or delete all rows of an edge, with its share of its nodes' summaries. A deletion must get
// the stored sides, and restores the summaries exactly. `put_edge_sides` returns how many of the
// nodes had no edge before.
Result<int> put_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides);
Result<> delete_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides);

// Of a stored edge. Fails unless it has exactly the rows that follow from its record.
Result<EdgeSides> stored_edge_sides(ApplyContext& ctx, const pb::EdgeRecord& edge);

// Fails if an edge without a record has other rows than the history of a deleted one. `expected` is
// what is about to be stored, if anything.
Result<> check_missing_edge(ApplyContext& ctx, const Uuid16& edge,
                            const EdgeSides* expected = nullptr);

// Keeps the history of a deleted edge, until its group is wiped.
Result<> put_deleted_history(ApplyContext& ctx, const pb::EdgeRecord& edge, const EdgeSides& sides);
Result<> wipe_deleted_history(ApplyContext& ctx, const Uuid16& edge);

// Whether an edge on this shard touches the node. Costs one read, however many there are.
Result<bool> has_incident_edges(ApplyContext& ctx, const Uuid16& node);

// How many ends of edges the node has here. Costs one read, too.
Result<uint64_t> count_incident_edges(const ShardView& at, const Uuid16& node);

// The edges on this shard that touch the node, each once, in the order of their uuids. Fails if
// they do not agree with the node's summary. Reads the adjacency rows: an iterator makes all
// further writes of the batch to its family slower, and an edge has eight rows of the other.
Result<std::vector<Uuid16>> incident_edges(ApplyContext& ctx, const Uuid16& node);

// The same for readers, by the endpoint rows alone. A self-loop comes twice.
Result<> scan_incident_edges(const ShardView& at, const Uuid16& node,
                             FunctionRef<Result<>(storage::Role role, const Uuid16& edge)> visit);

}  // namespace kelbrant::graph
