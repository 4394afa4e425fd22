#include "rivize/engine/throttle.h"

#include <algorithm>
#include <cmath>

namespace kelbrant::rivize {
namespace {

using Seconds = std::chrono::duration<double>;

// How long it should take to fill a write buffer, whose flush adds the next table. Doubles with
// every fourth table, and so finds the pace that the merges can keep. At most about a minute, as
// level 0 may have grown long while merges failed.
Seconds time_to_fill(uint32_t overdue_tables) {
  constexpr uint32_t kMaxExcess = 36;
  const uint32_t excess = std::min(overdue_tables - Throttle::kTolerated, kMaxExcess);
  return Seconds(0.1) * std::exp2(excess / 4.0);
}

// Shorter sleeps would overshoot, so small delays are added up first.
constexpr Seconds kShortestSleep{0.001};

// A Raft group whose driver waits much longer can lose its leader.
constexpr Seconds kLongestSleep{0.25};

}  // namespace

void Throttle::wait(const ColumnFamily& family, double share) {
  const uint32_t tables = std::max(family.overdue_tables.load(), kTolerated);
  const Seconds price = time_to_fill(tables) * std::min(share, 1.0);
  const Clock::time_point now = Clock::now();
  Clock::time_point until;
  {
    MutexLock lock(mutex_);
    const Seconds debt = std::max(Seconds(paid_until_ - now), Seconds(0)) + price;
    paid_until_ = now + std::chrono::duration_cast<Clock::duration>(std::min(debt, kLongestSleep));
    until = paid_until_;
  }
  if (until - now < kShortestSleep) return;
  room_.await_until(until, [&] { return family.overdue_tables < tables || poison_.is_set(); });
}

}  // namespace kelbrant::rivize
