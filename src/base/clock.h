// The wall clock, behind an interface so that tests can make time pass (`ManualClock`). Timeouts
// and intervals use `std::chrono::steady_clock` directly: nothing stored depends on it.

#pragma once

#include <cstdint>

namespace kelbrant {

// May be read from any thread.
class Clock {
 public:
  virtual ~Clock() = default;

  // The machine's clock; lives as long as the process.
  static Clock& system();

  // Since the UNIX epoch. It can jump, also backwards.
  virtual int64_t now_ns() const = 0;
  int64_t now_us() const { return now_ns() / 1'000; }
  int64_t now_ms() const { return now_ns() / 1'000'000; }
};

}  // namespace kelbrant
