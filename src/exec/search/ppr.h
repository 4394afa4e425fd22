// Personalized PageRank: how likely a random walk, which keeps returning to the seeds, is at each
// node around them.

#pragma once

#include "exec/search/legs.h"

namespace kelbrant::exec::search {

// The seeds are the retriever's, or else the nodes whose names are most like the query.
Result<Leg> ppr_leg(SearchContext& context, const pb::Retriever& retriever,
                    const LegRequest& request);

}  // namespace kelbrant::exec::search
