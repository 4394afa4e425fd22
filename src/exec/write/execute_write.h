// Runs a write script as one transaction. Its statements see one state of the store and the changes
// of those before them. All changes are one batch, committed at the end. After an error nothing is
// changed, except by chunks of `CALL { … } IN TRANSACTIONS` that were committed before.

#pragma once

#include <span>

#include "cypher/planner.h"
#include "exec/context.h"
#include "exec/outcome.h"
#include "exec/write/write_run.h"

namespace kelbrant::exec {

// The context's transaction must have begun inside the write gate.
Result<ExecOutcome> execute_write(std::span<const cypher::LogicalPlan> statements,
                                  ExecContext& context, const WriteTarget& target);

}  // namespace kelbrant::exec
