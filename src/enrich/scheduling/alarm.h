// Wakes the thread that looks for work. Any thread may ring.

#pragma once

#include <chrono>
#include <utility>

#include "base/threads/mutex.h"

namespace kelbrant::enrich {

class Alarm {
 public:
  void ring() EXCLUDES(mutex_) {
    {
      const MutexLock lock(mutex_);
      if (std::exchange(rung_, true)) return;
    }
    changed_.notify_one();
  }

  // Ends the current sleep, and every later one at once.
  void stop() EXCLUDES(mutex_) {
    {
      const MutexLock lock(mutex_);
      stops_ = true;
    }
    changed_.notify_one();
  }

  // Sleeps for `duration`; with `may_wake` only until `ring`, which also counts if it came since
  // the last sleep. False after `stop`.
  bool sleep(std::chrono::nanoseconds duration, bool may_wake) EXCLUDES(mutex_) {
    const auto end = std::chrono::steady_clock::now() + duration;
    const MutexLock lock(mutex_);
    while (!stops_ && !(rung_ && may_wake) && changed_.wait_until(mutex_, end)) {
    }
    rung_ = false;
    return !stops_;
  }

 private:
  Mutex mutex_;
  CondVar changed_;
  bool rung_ GUARDED_BY(mutex_) = false;
  bool stops_ GUARDED_BY(mutex_) = false;
};

}  // namespace kelbrant::enrich
