// Wakes the one thread that waits for something, such as an answer. Both share the bell, as either
// may be done with it first.

#pragma once

#include <atomic>
#include <chrono>

#include "base/threads/mutex.h"

namespace kelbrant {

class Doorbell {
 public:
  // Called once. Writes made before it are visible after the wait.
  void ring() EXCLUDES(mutex_);

  void wait() EXCLUDES(mutex_) { wait_until(std::chrono::steady_clock::time_point::max()); }

  // False if it has not rung within the timeout.
  bool wait_for(std::chrono::nanoseconds timeout) {
    return wait_until(std::chrono::steady_clock::now() + timeout);
  }

 private:
  bool wait_until(std::chrono::steady_clock::time_point deadline) EXCLUDES(mutex_);

  Mutex mutex_;
  CondVar changed_;
  std::atomic<bool> has_rung_ = false;  // set under the mutex
};

}  // namespace kelbrant
