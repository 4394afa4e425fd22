// What changes a ranking after the reranker. The first two sort it again.

#pragma once

#include <vector>

#include "exec/search/candidate.h"
#include "exec/search/context.h"

namespace kelbrant::exec::search {

// Lowers the scores of what the machine itself has inferred lately.
Result<> apply_maturation(SearchContext& context, std::vector<RankedResult>& results);

// Raises the scores of what is used lately and often.
Result<> apply_salience(SearchContext& context, std::vector<RankedResult>& results);

// Marks facts that no longer hold or are disputed.
Result<> apply_premise_guard(SearchContext& context, std::vector<RankedResult>& results);

}  // namespace kelbrant::exec::search
