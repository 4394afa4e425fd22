// A thread pool that works through the items of one task after another.

#pragma once

#include <atomic>
#include <cstddef>
#include <vector>

#include "base/function_ref.h"
#include "base/threads/mutex.h"
#include "base/threads/thread.h"

namespace kelbrant::index {

// The thread that calls `each` is one of the team, so a team of one has no thread of its own.
class Team {
 public:
  // Smaller if the system allows no more threads.
  explicit Team(size_t size);
  ~Team();

  size_t size() const { return threads_.size() + 1; }

  // Calls `work` for every item below `count`, in no order, with the number of the member that does
  // it. Returns when all is done.
  void each(size_t count, FunctionRef<void(size_t item, size_t member)> work) EXCLUDES(mutex_);

 private:
  using Work = FunctionRef<void(size_t, size_t)>;

  void run(size_t member) EXCLUDES(mutex_);
  void help(const Work& work, size_t count, size_t member);

  Mutex mutex_;
  CondVar changed_;
  const Work* work_ GUARDED_BY(mutex_) = nullptr;  // null when there is none left to join
  size_t count_ GUARDED_BY(mutex_) = 0;
  size_t tasks_ GUARDED_BY(mutex_) = 0;
  size_t busy_ GUARDED_BY(mutex_) = 0;
  bool is_over_ GUARDED_BY(mutex_) = false;
  std::atomic<size_t> next_ = 0;
  std::vector<Thread> threads_;
};

}  // namespace kelbrant::index
