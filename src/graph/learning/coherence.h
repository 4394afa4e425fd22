// How well a group's memory hangs together: 1 for a tidy group, less for its orphans,
// contradictions, duplicates and uneven confidence. The state machine keeps the counters up to
// date, so the score costs one read.

#pragma once

#include <cstdint>
#include <string_view>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// All zero for a group that has none yet.
Result<pb::CoherenceCounters> get_coherence_counters(const ShardView& at,
                                                     std::string_view group_id);

Result<pb::CoherenceStats> group_coherence_stats(const Store& store, uint32_t shard,
                                                 std::string_view group_id);

}  // namespace kelbrant::graph
