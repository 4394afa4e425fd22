// Threads for work that may block. There are as many as are needed for no job to wait behind a
// blocked one, up to a limit, and idle ones leave after a while.
//
// Waking a thread costs more than a short job. So a thread is woken only while no other is waking
// up, and one or two do a whole batch of short jobs. A woken thread that finds that no job has
// ended since wakes two more, so a batch of blocking jobs spreads out in a few steps.

#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "base/threads/mutex.h"
#include "base/threads/thread.h"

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

  // At least one job. They start in this order, taking turns with those of other batches: a call
  // does not wait until threads have been started for the thousands that came before it.
  void submit(std::vector<std::shared_ptr<Job>> jobs);

  // Waits until all jobs are done, with those that they submit meanwhile.
  void stop();

 private:
  struct Worker {
    Thread thread;
    CondVar call;
    std::atomic<bool> called = true;  // changed under the mutex
    uint64_t finished_at_call = 0;
  };
  using Workers = std::list<Worker>;

  struct Batch {
    std::vector<std::shared_ptr<Job>> jobs;
    size_t started = 0;
  };

  std::shared_ptr<Job> next_job() REQUIRES(mutex_);
  void call_worker() REQUIRES(mutex_);
  void work(Workers::iterator self);
  void run_jobs(size_t helpers_wanted) REQUIRES(mutex_);
  bool await_call(Worker& self) REQUIRES(mutex_);

  const std::string thread_name_;
  const size_t max_threads_;

  Mutex mutex_;
  std::list<Batch> batches_ GUARDED_BY(mutex_);
  size_t waiting_ GUARDED_BY(mutex_) = 0;  // jobs in the batches
  Workers workers_ GUARDED_BY(mutex_);
  Workers retired_ GUARDED_BY(mutex_);            // joined by the next worker that retires
  std::vector<Worker*> idle_ GUARDED_BY(mutex_);  // the latest, whose caches are warm, last
  size_t coming_ GUARDED_BY(mutex_) = 0;
  size_t running_ GUARDED_BY(mutex_) = 0;
  uint64_t finished_ GUARDED_BY(mutex_) = 0;
  bool stopping_ GUARDED_BY(mutex_) = false;
};

}  // namespace kelbrant::edge
