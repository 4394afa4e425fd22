// An edge's history row says whether it is active or deleted. It stays as a tombstone, so that a
// deleted edge can be told from one whose record was lost. Any other row that is left of an edge
// without a record is damage: `Malformed`.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

Result<> put_edge_history(ApplyContext& ctx, const Uuid16& edge, const keys::EdgeHistory& history);

// Check that an edge without a record has left no rows but a tombstone. `expected` is what a put is
// about to write.
Result<> validate_missing_edge_for_put(ApplyContext& ctx, const Uuid16& edge,
                                       const keys::EdgeIncidence& expected);
Result<> validate_missing_edge_for_delete(ApplyContext& ctx, const Uuid16& edge);

// Checks that a deleted edge has no row but this history.
Result<> validate_tombstoned_history_clean(ApplyContext& ctx, const Uuid16& edge,
                                           const keys::EdgeHistory& history);

}  // namespace kelbrant::graph
