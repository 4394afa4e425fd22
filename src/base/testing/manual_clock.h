// A wall clock that moves only when a test says so.

#pragma once

#include <atomic>
#include <chrono>

#include "base/clock.h"

namespace kelbrant {

class ManualClock final : public Clock {
 public:
  explicit ManualClock(std::chrono::nanoseconds since_epoch = std::chrono::seconds(1'700'000'000))
      : now_ns_(since_epoch.count()) {}

  int64_t now_ns() const override { return now_ns_; }
  void advance(std::chrono::nanoseconds by) { now_ns_ += by.count(); }

 private:
  std::atomic<int64_t> now_ns_;
};

}  // namespace kelbrant
