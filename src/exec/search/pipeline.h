// A search of one shard, from the request to the results:
//
//   legs -> clue expansion -> organizer -> reranker -> adjustments -> limit -> context
//
// `Engine::search` begins one. A search over several shards takes their legs together.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "exec/search/candidate.h"
#include "exec/search/context.h"
#include "exec/search/legs.h"
#include "graph/read_mode.h"

namespace kelbrant::exec::search {

struct SearchOutcome {
  std::vector<pb::ScoredResult> results;
  std::string_view profile_used;
  pb::QueryIntent intent{};
  // Of every candidate, if the recipe's reranker is LEARNED: what the weights learn from.
  std::vector<std::pair<Uuid16, graph::fusion::Vector>> fusion_components;
};

Result<SearchOutcome> run_search(SearchContext& context, const pb::SearchRequest& request);

// Its parts that a search over several shards uses as well.

// The time that the request asks for. `latest_us` is the latest moment that the caller may see.
graph::ReadMode request_read_mode(const pb::SearchRequest& request,
                                  std::optional<int64_t> latest_us, int64_t now_us);

// Also sets the context's traversal profile and `explain`. `global` may be null.
Result<std::vector<Leg>> run_legs(SearchContext& context, const pb::SearchRequest& request,
                                  const GlobalBm25* global = nullptr, uint64_t limit = kLegLimit);

bool has_fact(std::span<const Leg> legs);

pb::ScoredResult to_wire(RankedResult result);

// The fields that the recipe's legs search by words, each once, and the words.
struct Bm25Terms {
  std::vector<uint8_t> fields;
  std::vector<std::string> terms;
};
Bm25Terms bm25_fields_and_terms(const pb::SearchRequest& request);

}  // namespace kelbrant::exec::search
