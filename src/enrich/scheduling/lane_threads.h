// Threads that work through one list after another. They wait for the next list in between, so that
// a short one costs no thread's start.

#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/function_ref.h"
#include "base/threads/mutex.h"
#include "base/threads/thread.h"

namespace kelbrant::enrich {

class LaneThreads {
 public:
  // The caller is one of them; the others are started when there is something for them.
  explicit LaneThreads(size_t count) : count_(count) {}
  ~LaneThreads();
  LaneThreads(const LaneThreads&) = delete;
  LaneThreads& operator=(const LaneThreads&) = delete;

  // Calls `work` once for each number below `units`, and returns when all calls have. One caller at
  // a time.
  void run(size_t units, FunctionRef<void(size_t unit)> work) EXCLUDES(mutex_);

 private:
  struct List {
    explicit List(size_t units, FunctionRef<void(size_t)> work) : units(units), work(work) {}

    void help() {
      for (size_t unit = next++; unit < units; unit = next++) work(unit);
    }

    const size_t units;
    const FunctionRef<void(size_t)> work;
    std::atomic<size_t> next = 0;
  };

  void serve() EXCLUDES(mutex_);

  const size_t count_;

  Mutex mutex_;
  CondVar changed_;
  List* list_ GUARDED_BY(mutex_) = nullptr;
  uint64_t lists_ GUARDED_BY(mutex_) = 0;  // so far
  size_t busy_ GUARDED_BY(mutex_) = 0;
  bool stops_ GUARDED_BY(mutex_) = false;

  std::vector<Thread> threads_;
};

}  // namespace kelbrant::enrich
