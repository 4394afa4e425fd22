// Writes an edge with all the rows that a shard holds for it, for tests and benchmarks that have no
// state machine at hand. It indexes no text.

#pragma once

#include <cstdint>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

pb::EdgeRecord edge_record(const Uuid16& edge, const storage::EdgeEnds& ends);

// A new edge, of which the shard holds the sides in `roles`. An edge to another shard has only the
// source's, and names that shard in its record.
Result<> put_edge_rows(const ShardView& at, const pb::EdgeRecord& record,
                       storage::RoleSet roles = storage::RoleSet::kBoth);

}  // namespace kelbrant::graph
