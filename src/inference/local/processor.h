// The thread pool of all local models together. One pass through a model runs at a time, on as many
// threads as the node may use, so that calls never add up to more. Callers take turns, and so does
// all background work together.
//
//   const Processor::Turn turn(Processor::global(), urgent);
//   turn.run(rows, [&](size_t row) { ... });

#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/function_ref.h"
#include "base/threads/slots.h"
#include "base/threads/thread.h"

namespace kelbrant::inference {

class Processor {
 public:
  // `threads` includes the thread that has the turn.
  explicit Processor(size_t threads);
  ~Processor();

  static Processor& global();

  // For `global`, before its first use; otherwise it has a thread for each core.
  static void set_global_threads(size_t threads);

  size_t threads() const { return helpers_.size() + 1; }

  // Waits until no other pass runs. Somebody waits for one that is `urgent`.
  class Turn {
   public:
    Turn(Processor& processor, bool urgent);

    size_t threads() const { return processor_.threads(); }

    // Calls the task with each number below `count`, on all threads, and returns when all are done.
    void run(size_t count, FunctionRef<void(size_t index)> task) const;

   private:
    Processor& processor_;
    const Slots::Slot slot_;
  };

 private:
  void help();
  bool take_task();

  Slots passes_{1};

  // The number of the current job in the upper half, and how many of its tasks nobody has taken. A
  // thread takes one by counting it down. Only then may it look at `task_`, which stays until all
  // that were taken are done.
  std::atomic<uint64_t> untaken_ = 0;
  std::atomic<size_t> undone_ = 0;
  const FunctionRef<void(size_t index)>* task_ = nullptr;
  std::atomic<bool> is_ending_ = false;
  std::vector<Thread> helpers_;
};

}  // namespace kelbrant::inference
