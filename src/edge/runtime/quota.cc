#include "edge/runtime/quota.h"

#include <utility>

namespace kelbrant::edge {

void Quota::wake_first() {
  if (!waiting_.empty()) loop_.wake(waiting_.front()->shared_from_this());
}

bool Claim::acquire(size_t amount) {
  auto& line = quota_.waiting_;
  if ((line.empty() || place_ == line.begin()) && quota_.fits(amount)) {
    resize(held_ + amount);
    withdraw();
    return true;
  }
  if (!place_) place_ = line.insert(line.end(), &owner_);
  return false;
}

void Claim::withdraw() {
  if (!place_) return;
  const bool was_first = place_ == quota_.waiting_.begin();
  quota_.waiting_.erase(*std::exchange(place_, std::nullopt));
  if (was_first) quota_.wake_first();
}

void Claim::resize(size_t amount) {
  quota_.used_ = quota_.used_ - held_ + amount;
  if (amount < std::exchange(held_, amount)) quota_.wake_first();
}

void Claim::release() {
  withdraw();
  resize(0);
}

}  // namespace kelbrant::edge
