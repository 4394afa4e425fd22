#include "dream/learning/fusion_weight_buffer.h"

#include "base/log.h"

namespace kelbrant::dream {
namespace {

constexpr int64_t kStillRelatedMs = 300'000;

// Ever fewer of them, so that the log shows that a node learns and is not filled by it.
bool is_reported(uint64_t step) {
  return step <= 10 || (step < 100 && step % 10 == 0) || (step < 1000 && step % 100 == 0) ||
         step % 1000 == 0;
}

}  // namespace

void FusionWeightBuffer::step(std::string_view group_id, const graph::fusion::Vector& components,
                              float direction, float learning_rate) {
  Weights& weights = weights_[std::string(group_id)];
  weights.logits = graph::fusion::sgd_step(weights.logits, components, direction, learning_rate);
  weights.last_step = ++last_step_;
}

void FusionWeightBuffer::record_retrievals(std::string_view group_id,
                                           std::span<const Retrieval> found, int64_t now_ms,
                                           float learning_rate) {
  const storage::GroupDigest group = storage::group_digest(group_id);
  std::vector<uint64_t> reported;
  {
    const MutexLock lock(mutex_);
    for (const auto& [element, last_access_ms, components] : found) {
      const UuidPair key{group, element};
      const Remembered* const earlier = retrievals_.find(key);
      // The access that came with the retrieval itself says nothing about its use.
      if (earlier && last_access_ms > earlier->at_ms &&
          last_access_ms - earlier->at_ms <= kStillRelatedMs) {
        step(group_id, earlier->components, 1, learning_rate);
        if (is_reported(++implicit_steps_)) reported.push_back(implicit_steps_);
      }
      if (components) retrievals_.put(key, {*components, now_ms});
    }
  }
  for (const uint64_t step : reported) {
    log_line("kelbrant: implicit fusion steps: {} (lr={})", step, learning_rate);
  }
}

bool FusionWeightBuffer::feedback(std::string_view group_id, const graph::Uuid16& element,
                                  bool useful, float learning_rate) {
  const UuidPair key{storage::group_digest(group_id), element};
  const MutexLock lock(mutex_);
  const Remembered* const retrieval = retrievals_.find(key);
  if (!retrieval) return false;
  step(group_id, retrieval->components, useful ? 1 : -1, learning_rate);
  return true;
}

FusionWeightBuffer::Learned FusionWeightBuffer::learned_since(uint64_t step) const {
  const MutexLock lock(mutex_);
  Learned learned{.last_step = last_step_};
  for (const auto& [group_id, weights] : weights_) {
    if (weights.last_step > step) learned.groups.emplace_back(group_id, weights.logits);
  }
  return learned;
}

}  // namespace kelbrant::dream
