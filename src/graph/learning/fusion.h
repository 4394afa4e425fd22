// The weights with which a group's searches fuse their eight component scores. They are learned in
// memory as logits, and stored after a softmax that leaves every component at least 0.05.
//
// An infinity or NaN counts as 0 wherever it appears. The results are stored and replicated, so the
// order of the operations is fixed.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph::fusion {

// bm25, cosine, bfs, pas, hebbian, salience, ppr, clue.
using Vector = std::array<float, 8>;

float weighted_sum(const Vector& weights, const Vector& components);

// `signal` is 1 for a result that was relevant and -1 for one that was rejected.
Vector sgd_step(const Vector& logits, const Vector& gradient, float signal, float learning_rate);

Vector normalize(const Vector& logits);
pb::FusionWeights materialized_weights(const Vector& logits);

// Logits that normalize to these weights, to go on learning from.
Vector logits_of(const Vector& weights);

// Nothing for a cold group: it has learned no weights yet, and its searches use a fixed formula
// (exec/search/rerankers.cc). Six weights, from before there were `ppr` and `clue`, are adapted;
// with any other number the group is cold, which is logged once for each number.
Result<std::optional<Vector>> get_fusion_weights(const ShardView& at, std::string_view group_id);

}  // namespace kelbrant::graph::fusion
