// Adjusts a ranking after the reranker. The first two functions sort it again.

#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "exec/search/candidate.h"
#include "exec/search/context.h"

namespace kelbrant::exec::search {

// Lowers the scores of elements that were inferred or synthesized only days ago.
Result<> apply_maturation(SearchContext& context, std::vector<RankedResult>& results);

// Raises the scores of elements that are used lately or often, and leaves the best `limit` results;
// all if that is 0.
Result<> apply_salience(SearchContext& context, std::vector<RankedResult>& results, uint32_t limit);

// Marks facts that no longer hold or are disputed.
Result<> apply_premise_guard(SearchContext& context, std::span<RankedResult> results);

}  // namespace kelbrant::exec::search
