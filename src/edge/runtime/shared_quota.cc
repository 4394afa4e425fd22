#include "edge/runtime/shared_quota.h"

#include <utility>

namespace kelbrant::edge {

void SharedQuota::wake_first() {
  if (waiting_.empty()) return;
  const Waiting& first = waiting_.front();
  first.loop.wake(first.actor.shared_from_this());
}

bool SharedClaim::acquire(size_t amount) {
  MutexLock lock(quota_.mutex_);
  auto& line = quota_.waiting_;
  const bool is_next = line.empty() || place_ == line.begin();
  if (!is_next || (quota_.used_ > 0 && quota_.used_ + amount > quota_.capacity_)) {
    if (!place_) place_ = line.insert(line.end(), {loop_, owner_});
    return false;
  }
  quota_.used_ += amount;
  held_ += amount;
  if (place_) line.erase(*std::exchange(place_, std::nullopt));
  quota_.wake_first();
  return true;
}

void SharedClaim::release() {
  if (held_ == 0 && !place_) return;
  MutexLock lock(quota_.mutex_);
  quota_.used_ -= std::exchange(held_, 0);
  if (place_) quota_.waiting_.erase(*std::exchange(place_, std::nullopt));
  quota_.wake_first();
}

}  // namespace kelbrant::edge
