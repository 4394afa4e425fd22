// Runs a script of which some statement writes. All its statements see one state of the store and
// the changes of those before them; what they change is one batch, committed at the end. After an
// error nothing is, but for the chunks of `CALL { … } IN TRANSACTIONS` that had been committed.

#pragma once

#include <span>

#include "cypher/planner.h"
#include "exec/context.h"
#include "exec/outcome.h"
#include "exec/write/write_run.h"

namespace kelbrant::exec {

// The caller has begun the context's transaction since it has entered the gate.
Result<ExecOutcome> execute_write(std::span<const cypher::LogicalPlan> statements,
                                  ExecContext& context, const WriteTarget& target);

}  // namespace kelbrant::exec
