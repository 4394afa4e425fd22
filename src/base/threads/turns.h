// Lets those who work on the same thing take turns, in the order in which they came. Others do not
// wait for them.

#pragma once

#include <deque>
#include <memory>
#include <unordered_map>
#include <utility>

#include "base/bytes.h"
#include "base/threads/doorbell.h"
#include "base/threads/mutex.h"

namespace kelbrant {

class Turns {
 public:
  // Ends when it is destroyed. Must not outlive the `Turns`.
  class Turn {
   public:
    Turn(Turns& turns, Bytes thing) : turns_(turns), thing_(std::move(thing)) {
      turns_.begin(thing_);
    }
    ~Turn() { turns_.end(thing_); }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

   private:
    Turns& turns_;
    const Bytes thing_;
  };

 private:
  using Waiter = std::shared_ptr<Doorbell>;

  void begin(const Bytes& thing) EXCLUDES(mutex_) {
    Waiter waiter;
    {
      const MutexLock lock(mutex_);
      const auto [work, is_first] = waiting_.try_emplace(thing);
      if (is_first) return;
      waiter = work->second.emplace_back(std::make_shared<Doorbell>());
    }
    waiter->wait();
  }
  void end(const Bytes& thing) EXCLUDES(mutex_) {
    Waiter next;
    {
      const MutexLock lock(mutex_);
      const auto work = waiting_.find(thing);
      if (work->second.empty()) {
        waiting_.erase(work);
        return;
      }
      next = std::move(work->second.front());
      work->second.pop_front();
    }
    next->ring();
  }

  Mutex mutex_;
  // Behind whoever has the turn. What nobody works on is not in it.
  std::unordered_map<Bytes, std::deque<Waiter>> waiting_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant
