#include "edge/runtime/worker_pool.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/result.h"
#include "base/threads/short_wait.h"

namespace kelbrant::edge {
namespace {

constexpr std::chrono::seconds kMaxIdleTime(10);

// Limits threads that are waking up: they wait for the mutex ahead of an I/O thread that submits.
constexpr size_t kMaxComing = 4;

}  // namespace

WorkerPool::WorkerPool(std::string thread_name, size_t max_threads)
    : thread_name_(std::move(thread_name)), max_threads_(max_threads) {
  // The last worker never retires, so jobs go on even if no further thread can be started.
  MutexLock lock(mutex_);
  call_worker();
  INVARIANT(!workers_.empty(), "a worker thread can be started");
}

void WorkerPool::submit(std::vector<std::shared_ptr<Job>> jobs) {
  MutexLock lock(mutex_);
  waiting_ += jobs.size();
  batches_.push_back({std::move(jobs)});
  if (coming_ == 0) call_worker();
}

std::shared_ptr<Job> WorkerPool::next_job() {
  Batch& batch = batches_.front();
  std::shared_ptr<Job> job = std::move(batch.jobs[batch.started++]);
  --waiting_;
  if (batch.started == batch.jobs.size()) {
    batches_.pop_front();
  } else {
    batches_.splice(batches_.end(), batches_, batches_.begin());
  }
  return job;
}

void WorkerPool::call_worker() {
  Worker* worker = nullptr;
  if (!idle_.empty()) {
    worker = idle_.back();
    idle_.pop_back();
    worker->called = true;
    worker->call.notify_one();
  } else {
    if (workers_.size() == max_threads_) return;
    const auto added = workers_.emplace(workers_.end());
    auto thread = Thread::try_start(thread_name_, [this, added] { work(added); });
    if (!thread) return workers_.pop_back();
    worker = &*added;
    worker->thread = std::move(*thread);
  }
  worker->finished_at_call = finished_;
  ++coming_;
}

void WorkerPool::work(Workers::iterator self) {
  Workers predecessor;  // joined once the lock is released
  MutexLock lock(mutex_);
  do {
    --coming_;
    run_jobs(running_ > 0 && finished_ == self->finished_at_call ? 2 : 0);
  } while (await_call(*self));
  if (stopping_) return;
  predecessor.swap(retired_);
  retired_.splice(retired_.end(), workers_, self);
}

void WorkerPool::run_jobs(size_t helpers_wanted) {
  while (waiting_ > 0) {
    std::shared_ptr<Job> job = next_job();
    for (; helpers_wanted > 0; --helpers_wanted) {
      if (coming_ < std::min(waiting_, kMaxComing)) call_worker();
    }
    if (coming_ == 0 && waiting_ > 0) call_worker();
    ++running_;
    {
      MutexUnlock unlock(mutex_);
      std::exchange(job, nullptr)->run();
    }
    --running_;
    ++finished_;
  }
}

// False if the worker's thread is to end.
bool WorkerPool::await_call(Worker& self) {
  self.called = false;
  idle_.push_back(&self);
  const ShortWait wait;
  {
    MutexUnlock unlock(mutex_);
    wait.poll([&] { return self.called.load(); });
  }
  while (!self.called && !stopping_) {
    if (workers_.size() == 1) {
      self.call.wait(mutex_);
    } else if (!self.call.wait_for(mutex_, kMaxIdleTime) && workers_.size() > 1) {
      break;
    }
  }
  if (!self.called) std::erase(idle_, &self);
  return self.called;
}

void WorkerPool::stop() {
  Workers leaving;
  do {
    for (Worker& worker : leaving) worker.thread.join();
    leaving.clear();
    MutexLock lock(mutex_);
    stopping_ = true;
    for (Worker* worker : idle_) worker->call.notify_one();
    leaving.swap(workers_);
    leaving.splice(leaving.end(), retired_);
  } while (!leaving.empty());
}

}  // namespace kelbrant::edge
