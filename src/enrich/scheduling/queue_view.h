// The turns of a shard that wait and that nobody works on, for operators who ask what is stuck.

#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

#include "enrich/memory_ops.h"
#include "exec/engine.h"
#include "graph/error.h"

namespace kelbrant::enrich {

// The first of the queue, each with what it waits for: of one group, or of all if `group_id` is
// empty. `operations` has the turns at work, and what the last look at the queue has found.
Result<std::vector<MemoryOp>> first_in_queue(const exec::Engine& engine,
                                             const MemoryOpRegistry& operations,
                                             std::string_view group_id, size_t limit);

}  // namespace kelbrant::enrich
