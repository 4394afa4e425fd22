#include "graph/learning/fusion.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <span>

#include "base/log.h"
#include "base/threads/mutex.h"
#include "graph/rows.h"

namespace kelbrant::graph::fusion {
namespace {

constexpr size_t kWidth = std::tuple_size_v<Vector>;
constexpr float kFloor = 0.05f;
constexpr float kSoftmaxShare = 0.6f;
constexpr Vector kUniform = {0.125f, 0.125f, 0.125f, 0.125f, 0.125f, 0.125f, 0.125f, 0.125f};

// Rows from before there were `ppr` and `clue`.
constexpr size_t kOldWidth = 6;
constexpr float kOldSoftmaxShare = 0.7f;
// What the six components keep of the softmax; the two new ones start uniform.
constexpr float kKeptShare = 0.75f;

float finite_or_zero(float x) { return std::isfinite(x) ? x : 0; }

float sum_from_left(std::span<const float> terms) {
  float sum = terms[0];
  for (const float term : terms.subspan(1)) sum += term;
  return sum;
}

// Shares `share` of the softmax mass out among the first components, in proportion to `masses`.
Vector distribute(std::span<const float> masses, float share) {
  Vector weights = kUniform;
  const float sum = sum_from_left(masses);
  if (!(sum > 0 && std::isfinite(sum))) return weights;
  for (size_t i = 0; i < masses.size(); ++i) {
    weights[i] = ((masses[i] / sum) * share) * kSoftmaxShare + kFloor;
  }
  return weights;
}

Vector adapt_six(std::span<const float> stored) {
  std::array<float, kOldWidth> masses;
  std::ranges::transform(stored, masses.begin(), [](float weight) {
    return std::isfinite(weight) ? std::max((weight - kFloor) / kOldSoftmaxShare, 0.0f) : 0;
  });
  return distribute(masses, kKeptShare);
}

class ReportedWidths {
 public:
  bool is_new(size_t width) {
    const MutexLock lock(mutex_);
    return widths_.insert(width).second;
  }

 private:
  Mutex mutex_;
  std::set<size_t> widths_ GUARDED_BY(mutex_);
};

void warn_unreadable(std::string_view group_id, const pb::FusionWeights& row) {
  // Never destroyed: a search may still run while the process exits.
  static ReportedWidths& reported = *new ReportedWidths;
  if (!reported.is_new(row.weights.size())) return;
  log_line(
      "fusion_w row for group `{}` is UNREADABLE: {} weights (row says dims={}) — expected {} "
      "(current) or {} (pre-D14, adapted on read). This group fuses as COLD (the fixed RRF "
      "formula), so it ranks like an untrained group however much it was trained; its next "
      "materialization overwrites the row. Reported once per distinct width. This message changes "
      "no behaviour.",
      group_id, row.weights.size(), row.dims, kWidth, kOldWidth);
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
  return distribute(masses, 1);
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

Result<std::optional<Vector>> get_fusion_weights(const ShardView& at, std::string_view group_id) {
  const Key key = keys::fusion_w_key(at.shard, storage::group_digest(group_id));
  const auto row = TRY(get_record<pb::FusionWeights>(at.txn, at.store[Cf::kFusionW], key));
  if (!row) return std::nullopt;

  const size_t width = row->weights.size();
  const bool dims_agree = row->dims == 0 || row->dims == width;
  if (dims_agree && width == kOldWidth) return adapt_six(row->weights);
  if (dims_agree && width == kWidth) {
    Vector weights;
    std::ranges::copy(row->weights, weights.begin());
    return weights;
  }
  warn_unreadable(group_id, *row);
  return std::nullopt;
}

}  // namespace kelbrant::graph::fusion
