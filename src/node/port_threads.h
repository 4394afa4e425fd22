// How many handlers of a port may block at once. Each has a thread, so a crowd of callers must cost
// neither more memory than the node plans with, nor more threads than the system gives.

#pragma once

#include "edge/server.h"
#include "storage/budget.h"

namespace kelbrant::node {

// The port's own limits, or the same in proportion where there is less room.
edge::ThreadLimits plan_port_threads(const storage::MemoryBudget& memory,
                                     const storage::BudgetSources& sources);

}  // namespace kelbrant::node
