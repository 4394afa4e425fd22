// Keeps a thread awake for a moment when it waits for another one.
//
// Waking a thread on an idle core can take as long as syncing a fast disk, and a write passes
// through five threads. So a thread whose last wait was short polls as long before it sleeps.
//
//   ShortWait wait;
//   wait.poll([&] { return done_.load(); });
//   MutexLock lock(mutex_);
//   while (!done_) changed_.wait(mutex_);
//
// Meanwhile another thread has its turn to compute (computing_turn.h).

#pragma once

#include <chrono>

#include "base/function_ref.h"

namespace kelbrant {

// Lives as long as the thread waits.
class ShortWait {
 public:
  using Instant = std::chrono::steady_clock::time_point;

  ShortWait();
  ~ShortWait();
  ShortWait(const ShortWait&) = delete;
  ShortWait& operator=(const ShortWait&) = delete;

  // Returns once the condition holds or polling no longer pays, and not after the deadline.
  void poll(FunctionRef<bool()> condition, Instant deadline = Instant::max()) const;

 private:
  const Instant short_until_;
};

}  // namespace kelbrant
