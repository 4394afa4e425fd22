#include "base/clock.h"

#include <chrono>

namespace kelbrant {
namespace {

class SystemClock final : public Clock {
 public:
  int64_t now_ns() const override {
    return std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
  }
};

}  // namespace

Clock& Clock::system() {
  // Never destroyed: background threads may still read it while the process exits.
  static auto* const clock = new SystemClock;
  return *clock;
}

}  // namespace kelbrant
