// Limits how many tasks of a kind run at once. Further ones are refused (`take`) or wait (`wait`).
// Of those that wait, the groups take turns: however many one has, each of another waits for at
// most one of them.

#pragma once

#include <atomic>
#include <cstddef>
#include <functional>
#include <memory>
#include <string_view>

#include "base/fair_queue.h"
#include "base/threads/mutex.h"

namespace kelbrant {

class Slots {
 public:
  explicit Slots(ptrdiff_t count) : count_(count), free_(count) {}

  struct Release {
    void operator()(Slots* slots) const { slots->release(); }
  };
  // Frees its place when destroyed. Must not outlive the `Slots`.
  using Slot = std::unique_ptr<Slots, Release>;

  // Null if all are taken.
  Slot take();

  Slot wait(std::string_view group = "");

  // Returns at once. `go_on` is called as soon as there is a place, on the thread that has left it
  // or on this one, and must not block.
  using GoOn = std::move_only_function<void(Slot)>;
  void wait(std::string_view group, GoOn go_on) EXCLUDES(mutex_);

  bool are_awaited() const { return free_.load(std::memory_order_relaxed) < 0; }

  ptrdiff_t count() const { return count_; }

 private:
  void release() EXCLUDES(mutex_);

  const ptrdiff_t count_;
  std::atomic<ptrdiff_t> free_;  // below zero: how many wait
  Mutex mutex_;
  FairQueue<GoOn> waiting_ GUARDED_BY(mutex_);
  size_t left_ GUARDED_BY(mutex_) = 0;  // places for those who are about to wait
};

}  // namespace kelbrant
