// The removal of much at once: one group, all groups, one category of data, or an installed pack.

#pragma once

#include <string_view>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// All groups, if `group_id` is empty.
Result<> wipe_group(ApplyContext& ctx, std::string_view group_id);
Result<> wipe_data(ApplyContext& ctx, const pb::WipeData& effect);

}  // namespace kelbrant::graph
