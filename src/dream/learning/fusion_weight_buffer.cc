#include "dream/learning/fusion_weight_buffer.h"

namespace kelbrant::dream {

void FusionWeightBuffer::record_retrievals(std::string_view group_id,
                                           std::span<const Retrieval> found) {
  const storage::GroupDigest group = storage::group_digest(group_id);
  const MutexLock lock(mutex_);
  for (const auto& [element, components] : found) {
    retrievals_.put(UuidPair{group, element}, components);
  }
}

bool FusionWeightBuffer::feedback(std::string_view group_id, const graph::Uuid16& element,
                                  bool useful, float learning_rate) {
  const UuidPair key{storage::group_digest(group_id), element};
  const MutexLock lock(mutex_);
  const graph::fusion::Vector* const components = retrievals_.find(key);
  if (!components) return false;
  Weights& weights = weights_[std::string(group_id)];
  weights.logits =
      graph::fusion::sgd_step(weights.logits, *components, useful ? 1 : -1, learning_rate);
  weights.last_step = ++last_step_;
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
