// Clue expansion, for questions that are not worded as the memory states the answer: a model is
// shown what was found so far and names clues, each of which adds legs of its own.

#pragma once

#include <string_view>
#include <vector>

#include "exec/search/candidate.h"
#include "exec/search/context.h"

namespace kelbrant::exec::search {

// Appends the legs of the clues. Without a model, or if it fails, there are none. `group_id` is the
// first of the request, or empty.
Result<> apply_clue_expansion(SearchContext& context, const pb::SearchRecipe& recipe,
                              std::string_view query, std::string_view group_id,
                              pb::QueryIntent intent, std::vector<Leg>& legs);

}  // namespace kelbrant::exec::search
