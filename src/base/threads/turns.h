// Lets those who work on the same thing take turns, in the order in which they came. Others do not
// wait for them.

#pragma once

#include <cstdint>
#include <unordered_map>
#include <utility>

#include "base/bytes.h"
#include "base/threads/computing_turn.h"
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
  struct Queue {
    uint64_t joined = 0;
    uint64_t ended = 0;
  };

  void begin(const Bytes& thing) EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    Queue& queue = queues_[thing];  // stays in place while others are added
    const uint64_t place = queue.joined++;
    while (queue.ended != place) {
      ComputingTurn::pass_on();
      ended_.wait(mutex_);
    }
  }
  void end(const Bytes& thing) EXCLUDES(mutex_) {
    {
      const MutexLock lock(mutex_);
      const auto queue = queues_.find(thing);
      if (++queue->second.ended == queue->second.joined) queues_.erase(queue);
    }
    ended_.notify_all();
  }

  Mutex mutex_;
  CondVar ended_;
  std::unordered_map<Bytes, Queue> queues_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant
