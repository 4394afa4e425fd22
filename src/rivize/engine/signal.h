// Lets threads sleep until a condition over atomic variables holds. Unlike a condition variable it
// has no mutex, so the many commits that one sync releases do not then queue for a lock, and
// raising it while nobody sleeps costs one load.

#pragma once

#include <atomic>
#include <chrono>
#include <climits>
#include <cstdint>
#include <optional>

#include "base/threads/relax.h"

namespace kelbrant::rivize {

// The condition's variables need sequentially consistent accesses, or a wake-up can be lost.
class Signal {
 public:
  template <typename Condition>
  void await(Condition condition) {
    while (!condition()) {
      // The epoch is read first: a `raise` that clears the flag also ends it, and so the sleep.
      const uint32_t epoch = epoch_;
      has_sleepers_ = true;
      if (!condition()) sleep_during(epoch);
    }
  }

  // The same, but no longer than until the deadline.
  template <typename Condition>
  void await_until(std::chrono::steady_clock::time_point deadline, Condition condition) {
    while (!condition()) {
      const uint32_t epoch = epoch_;
      has_sleepers_ = true;
      const auto left = deadline - std::chrono::steady_clock::now();
      if (left.count() <= 0) return;
      if (!condition()) sleep_during(epoch, left);
    }
  }

  // For waits that are usually shorter than falling asleep and being woken.
  template <typename Condition>
  void spin_then_await(Condition condition) {
    for (int turn = 0; turn < kSpins; ++turn) {
      if (condition()) return;
      relax_cpu();
    }
    await(condition);
  }

  // To be called after every change that may fulfil a condition.
  void raise() {
    if (has_sleepers_ && has_sleepers_.exchange(false)) wake(INT_MAX);
  }

  // Wakes one thread only, which must see to the others.
  void raise_for_one() {
    if (has_sleepers_) wake(1);
  }

 private:
  static constexpr int kSpins = 1000;  // some tens of microseconds

  void sleep_during(uint32_t epoch, std::optional<std::chrono::nanoseconds> longest = {});
  void wake(int threads);

  std::atomic<uint32_t> epoch_ = 0;
  std::atomic<bool> has_sleepers_ = false;
};

}  // namespace kelbrant::rivize
