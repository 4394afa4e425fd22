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

// As the recipe's reranker says; without one, by reciprocal rank. `group_id` is the first of the
// request, or empty.
Result<Ranking> rerank(SearchContext& context, const std::optional<pb::Reranker>& reranker,
                       std::span<const Leg> legs, std::string_view query,
                       std::string_view group_id);

// The parts of it that a search over several shards uses. It loads what they need from the shards
// that have the candidates. Pools are those of `union_pool`.

std::vector<RankedResult> rrf(std::span<const Leg> legs, bool explain);

// The kind of vector that tells how alike two candidates are.
Result<uint8_t> mmr_vector_kind(const pb::Reranker& reranker);

// Those that the candidates have.
using Vectors = std::unordered_map<Uuid16, std::vector<float>>;
Result<Vectors> load_vectors(SearchContext& context, std::span<const Candidate> pool, uint8_t kind);

// It compares each candidate with every other one, which may take long. `view` tells whether
// somebody still waits.
Result<std::vector<RankedResult>> mmr(const ExecContext& view, std::span<const Candidate> pool,
                                      const Vectors& vectors, float lambda, bool explain);

// Why the model cannot rank anything, if so. It may be null.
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
