#include "graph/learning/fusion.h"

#include <algorithm>
#include <cmath>

#include "graph/rows.h"

namespace kelbrant::graph::fusion {
namespace {

constexpr size_t kWidth = std::tuple_size_v<Vector>;
constexpr float kFloor = 0.05f;
constexpr float kSoftmaxShare = 0.6f;

float finite_or_zero(float x) { return std::isfinite(x) ? x : 0; }

float sum_from_left(const Vector& terms) {
  float sum = 0;
  for (const float term : terms) sum += term;
  return sum;
}

}  // namespace

float weighted_sum(const Vector& weights, const Vector& components) {
  Vector products;
  for (size_t i = 0; i < kWidth; ++i) {
    products[i] = finite_or_zero(finite_or_zero(weights[i]) * finite_or_zero(components[i]));
  }
  return sum_from_left(products);
}

Vector sgd_step(const Vector& logits, const Vector& gradient, float signal, float learning_rate) {
  const float step = finite_or_zero(signal) * finite_or_zero(learning_rate);
  Vector moved;
  for (size_t i = 0; i < kWidth; ++i) {
    moved[i] = finite_or_zero(finite_or_zero(logits[i]) + finite_or_zero(gradient[i]) * step);
  }
  return moved;
}

Vector normalize(const Vector& logits) {
  Vector masses;
  std::ranges::transform(logits, masses.begin(), finite_or_zero);
  const float largest = std::ranges::max(masses);
  for (float& mass : masses) mass = std::exp(mass - largest);
  const float sum = sum_from_left(masses);
  for (float& mass : masses) mass = (mass / sum) * kSoftmaxShare + kFloor;
  return masses;
}

pb::FusionWeights materialized_weights(const Vector& logits) {
  const Vector weights = normalize(logits);
  return {.weights = {weights.begin(), weights.end()}, .dims = kWidth};
}

Vector logits_of(const Vector& weights) {
  constexpr float kLeastMass = 1e-6f;  // what is less is lost in a stored weight
  Vector logits;
  for (size_t i = 0; i < kWidth; ++i) {
    const float mass = (finite_or_zero(weights[i]) - kFloor) / kSoftmaxShare;
    logits[i] = std::log(std::max(mass, kLeastMass));
  }
  return logits;
}

Result<std::optional<Vector>> get_fusion_weights(rivize::Txn& txn, const Store& store,
                                                 uint32_t shard, std::string_view group_id) {
  const Key key = keys::fusion_w_key(shard, storage::group_digest(group_id));
  const auto row = TRY(get_record<pb::FusionWeights>(txn, store[Cf::kFusionW], key));
  if (!row || row->weights.size() != kWidth) return std::nullopt;
  Vector weights;
  std::ranges::copy(row->weights, weights.begin());
  return weights;
}

}  // namespace kelbrant::graph::fusion
