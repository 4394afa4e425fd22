// Threads for work that may block. There are as many as are needed for no job to wait behind a
// blocked one, up to a limit, and idle ones leave after a while.
//
// Waking a thread costs more than a short job. So only one thread is on its way at any time, and it
// calls the next only if it leaves jobs behind: a batch of short jobs is done by one or two
// threads, a batch of blocking ones spreads out at once.

#pragma once

#include <cstddef>
#include <deque>
#include <list>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "base/thread.h"

namespace kelbrant::edge {

class Job {
 public:
  virtual void run() = 0;

 protected:
  ~Job() = default;
};

class WorkerPool {
 public:
  WorkerPool(std::string thread_name, size_t max_threads);
  ~WorkerPool() { stop(); }

  // Moves the jobs out of the span. They start in this order.
  void submit(std::span<std::shared_ptr<Job>> jobs);

  // Waits for the running jobs and drops the others. Nothing may be submitted afterwards.
  void stop();

 private:
  struct Worker {
    Thread thread;
    CondVar call;
    bool called = true;
  };
  using Workers = std::list<Worker>;

  void call_worker() REQUIRES(mutex_);
  void work(Workers::iterator self);
  bool await_call(Worker& self) REQUIRES(mutex_);

  const std::string thread_name_;
  const size_t max_threads_;

  Mutex mutex_;
  std::deque<std::shared_ptr<Job>> jobs_ GUARDED_BY(mutex_);
  Workers workers_ GUARDED_BY(mutex_);
  Workers retired_ GUARDED_BY(mutex_);            // joined by the next to retire
  std::vector<Worker*> idle_ GUARDED_BY(mutex_);  // the latest, whose caches are warm, last
  bool one_is_coming_ GUARDED_BY(mutex_) = false;
  bool stopping_ GUARDED_BY(mutex_) = false;
};

}  // namespace kelbrant::edge
