// Reduces the entities that the legs have found to those that the graph connects best. A resource
// flows from them along the edges, and those on the best paths remain.

#pragma once

#include <vector>

#include "exec/search/candidate.h"
#include "exec/search/context.h"

namespace kelbrant::exec::search {

Result<> apply_organize(SearchContext& context, const pb::Organize& organize,
                        std::vector<Leg>& legs);

}  // namespace kelbrant::exec::search
