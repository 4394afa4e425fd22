// A search of one shard, from the request to the results:
//
//   legs -> clue expansion -> organizer -> reranker -> adjustments -> limit -> context
//
// `fanout.h` has the search over several shards.

#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "exec/search/candidate.h"
#include "exec/search/context.h"
#include "exec/search/legs.h"

namespace kelbrant::exec::search {

struct SearchOutcome {
  std::vector<pb::ScoredResult> results;
  std::string_view profile_used;
  pb::QueryIntent intent{};
  // Of every candidate, if the recipe's reranker is LEARNED: what the weights learn from.
  std::vector<std::pair<Uuid16, graph::fusion::Vector>> fusion_components;
};

Result<SearchOutcome> run_search(SearchContext& context, const pb::SearchRequest& request);

}  // namespace kelbrant::exec::search
