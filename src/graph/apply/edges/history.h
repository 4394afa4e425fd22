// Whether an edge is there or has been deleted. A deleted edge leaves its history row behind, so
// that one without a record can be told from one whose record was lost: what may be put or deleted
// has left no other row. Any other leftover is `Malformed`.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

Result<> put_edge_history(ApplyContext& ctx, const Uuid16& edge, const keys::EdgeHistory& history);

// For an edge without a record. `expected` is what a put is about to write.
Result<> validate_missing_edge_for_put(ApplyContext& ctx, const Uuid16& edge,
                                       const keys::EdgeIncidence& expected);
Result<> validate_missing_edge_for_delete(ApplyContext& ctx, const Uuid16& edge);

// A deleted edge has no row but this history.
Result<> validate_tombstoned_history_clean(ApplyContext& ctx, const Uuid16& edge,
                                           const keys::EdgeHistory& history);

}  // namespace kelbrant::graph
