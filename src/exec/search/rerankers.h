// Makes one ranking of what the legs have found.

#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "base/function_ref.h"
#include "exec/search/candidate.h"
#include "exec/search/context.h"

namespace kelbrant::exec::search {

// Finds the context of the shard that has a candidate, in a search over several shards.
using ContextOf = FunctionRef<SearchContext&(const Candidate&)>;

// Ranks with the recipe's reranker; without one, by reciprocal rank fusion. `group_id` is the first
// of the request, or empty. With a `limit`, candidates far behind it may be left out.
//
// In a search over several shards, `context` is that of any of them. Rerankers that need the graph
// or the weights of a single shard then fail.
Result<Ranking> rerank(SearchContext& context, const std::optional<pb::Reranker>& reranker,
                       std::span<const Leg> legs, std::string_view query, std::string_view group_id,
                       uint32_t limit = 0, std::optional<ContextOf> context_of = {});

}  // namespace kelbrant::exec::search
