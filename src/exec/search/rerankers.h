// Makes one ranking of what the legs have found.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "exec/search/candidate.h"
#include "exec/search/context.h"

namespace kelbrant::exec::search {

// Ranks with the recipe's reranker; without one, by reciprocal rank fusion. `group_id` is the first
// of the request, or empty.
Result<Ranking> rerank(SearchContext& context, const std::optional<pb::Reranker>& reranker,
                       std::span<const Leg> legs, std::string_view query,
                       std::string_view group_id);

// The parts of `rerank` that a search over several shards uses. It loads what they need from the
// shards that have the candidates. Each `pool` is made by `union_pool`.

std::vector<RankedResult> rrf(std::span<const Leg> legs, bool explain);

// The kind of vector that tells how alike two candidates are.
Result<uint8_t> mmr_vector_kind(const pb::Reranker& reranker);

// By candidate; some have none.
using Vectors = std::unordered_map<Uuid16, std::vector<float>>;
Result<Vectors> load_vectors(SearchContext& context, std::span<const Candidate> pool, uint8_t kind);

// Maximal marginal relevance. Compares all candidates with each other, which may take long, so
// `view` is checked for cancellation.
Result<std::vector<RankedResult>> mmr(const ExecContext& view, std::span<const Candidate> pool,
                                      const Vectors& vectors, float lambda, bool explain);

// Fails if the model is null or cannot rerank.
Result<> check_can_rerank(const SearchInference* model);

// One for each text, in their order.
Result<std::vector<float>> model_scores(SearchInference& model, std::string_view query,
                                        const std::vector<std::string>& texts);

// The scores are in the order of the pool.
std::vector<RankedResult> cross_encoder(std::span<const Candidate> pool,
                                        std::span<const float> scores, bool explain);

// Whether a fact is true at a time.
bool holds_at(const EdgeFields& edge, int64_t at_us);

// `valid` has the facts that hold at the time in question.
std::vector<RankedResult> temporal_primary(std::span<const Candidate> pool,
                                           const std::unordered_set<Uuid16>& valid, bool explain);

// What a model is shown of each candidate.
Result<std::vector<std::string>> candidate_texts(SearchContext& context,
                                                 std::span<const Candidate> pool);

}  // namespace kelbrant::exec::search
