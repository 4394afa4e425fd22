#include "base/threads/computing_turn.h"

#include <algorithm>

namespace kelbrant {

void ComputingTurn::take_again() {
  using Clock = std::chrono::steady_clock;
  const Clock::time_point now = Clock::now();
  if (now < excused_until_) return;
  if (slot_) {
    if (until_ == Clock::time_point()) until_ = now + length_;
    if (now < until_) return;
    length_ = std::min(2 * length_, kLongest);
    slot_.reset();
  }
  // New calls, those that go on after a wait and those that compute for long are three groups,
  // which take turns. So whoever has waited for a lock is not held up by a thousand that will wait
  // for it.
  slot_ = caller_->wait(length_ == kFirst ? "resumed" : "long");
  until_ = Clock::now() + length_;
}

std::string_view ComputingTurn::caller() {
  if (current_ == nullptr) return {};
  return {reinterpret_cast<const char*>(&current_->caller_), sizeof caller_};
}

}  // namespace kelbrant
