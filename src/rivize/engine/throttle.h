// Backpressure: slows commits down while the merges of a family fall behind, so that its level 0
// stays short and reads stay quick. The delay grows with every table. So commits wait a little
// each, where one that was blocked for a whole merge could time out.

#pragma once

#include <chrono>
#include <cstdint>

#include "base/threads/mutex.h"
#include "rivize/engine/column_family.h"
#include "rivize/engine/signal.h"
#include "rivize/log/poison.h"

namespace kelbrant::rivize {

// May be used from any thread.
class Throttle {
 public:
  // With fewer overdue tables than this, nobody waits.
  static constexpr uint32_t kTolerated = 12;

  // `room` is raised when a family's `overdue_tables` change, and by the poison.
  Throttle(Signal& room, const Poison& poison) : room_(room), poison_(poison) {}

  static bool slows(const ColumnFamily& family) { return family.overdue_tables >= kTolerated; }

  // Delays a commit that takes up this share of a write buffer. Returns early once the family's
  // `overdue_tables` fall or the database is poisoned.
  void wait(const ColumnFamily& family, double share) EXCLUDES(mutex_);

 private:
  using Clock = std::chrono::steady_clock;

  Signal& room_;
  const Poison& poison_;

  Mutex mutex_;
  Clock::time_point paid_until_ GUARDED_BY(mutex_);  // the end of the delays so far, of all commits
};

}  // namespace kelbrant::rivize
