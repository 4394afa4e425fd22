// The clauses that change the graph: CREATE, MERGE, SET, DELETE, the setting of vectors, and
// CALL { … } IN TRANSACTIONS. Each is made from its plan node, binds the names it introduces, and
// works through a `WriteRun`, which outlives it.

#pragma once

#include <memory>

#include "cypher/plan.h"
#include "exec/ops/operator.h"
#include "exec/write/write_run.h"

namespace kelbrant::exec {

using WriteClausePtr = std::unique_ptr<WriteClause>;

WriteClausePtr make_clause(const cypher::plan::CreateOps& create, Slots& slots, WriteRun& run);
WriteClausePtr make_clause(const cypher::plan::MergeNode& merge, Slots& slots, WriteRun& run);
WriteClausePtr make_clause(const cypher::plan::MergeEdge& merge, Slots& slots, WriteRun& run);
WriteClausePtr make_clause(const cypher::plan::SetOps& set, Slots& slots, WriteRun& run);
WriteClausePtr make_clause(const cypher::plan::SetVectorOp& set, Slots& slots, WriteRun& run);
WriteClausePtr make_clause(const cypher::plan::DeleteOps& remove, Slots& slots, WriteRun& run);
Result<WriteClausePtr> make_clause(const cypher::plan::ChunkedSubquery& call, Slots& slots,
                                   WriteRun& run);

// For any plan node that writes.
Result<WriteClausePtr> make_write_clause(const cypher::plan::Node& node, Slots& slots,
                                         WriteRun& run);

}  // namespace kelbrant::exec
