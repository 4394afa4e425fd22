// Each fork of a pack leaves a marker in the group, so that repeating it does nothing.

#pragma once

#include <optional>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// Writing the same marker again does nothing; another one under its id makes the batch invalid.
Result<> put_pack_fork_marker(ApplyContext& ctx, const pb::PutPackForkMarker& marker);
Result<std::optional<pb::PutPackForkMarker>> read_pack_fork_marker(const Store& store,
                                                                   uint32_t shard,
                                                                   const Uuid16& marker);

}  // namespace kelbrant::graph
