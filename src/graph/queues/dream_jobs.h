// A shard's dream jobs, whatever their state. The rows are also the queue that workers take from.

#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

Result<std::optional<pb::DreamJob>> get_dream_job(const Store& store, uint32_t shard,
                                                  const Uuid16& job);

// In the order of their uuids.
Result<std::vector<std::pair<Uuid16, pb::DreamJob>>> scan_dream_jobs(const Store& store,
                                                                     uint32_t shard);

}  // namespace kelbrant::graph
