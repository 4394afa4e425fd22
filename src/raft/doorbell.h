// Wakes the one thread that waits for an answer.
//
// Waking a thread costs more than applying its command, and a group has one apply thread. So the
// bells that it rings for one batch are rung as a `Chain`: it wakes a few of the sleepers, and
// each of them a few more.

#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <vector>

#include "base/threads/mutex.h"

namespace kelbrant::raft {

class Doorbell {
 public:
  using List = std::vector<std::shared_ptr<Doorbell>>;

  // While it lives, this thread's rings for sleepers are gathered; its destructor wakes them.
  class Chain {
   public:
    Chain();
    ~Chain();
    Chain(const Chain&) = delete;
    Chain& operator=(const Chain&) = delete;

   private:
    List sleepers_;
  };

  // Called once. Writes made before it are visible after the wait.
  static void ring(std::shared_ptr<Doorbell> bell);

  void wait() EXCLUDES(mutex_);

  // False if it has not rung within the timeout.
  bool wait_for(std::chrono::nanoseconds timeout) EXCLUDES(mutex_);

 private:
  static void wake_all(List sleepers);
  void wake(List to_pass_on) EXCLUDES(mutex_);
  bool has_sleeper() EXCLUDES(mutex_);

  Mutex mutex_;
  CondVar changed_;
  // Only set by `wait`: a thread with a timeout may be gone before it can wake others in turn.
  bool has_sleeper_ GUARDED_BY(mutex_) = false;
  std::atomic<bool> rung_ = false;  // set under the mutex
  List to_pass_on_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::raft
