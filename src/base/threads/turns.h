// Lets those who work on the same thing take turns. Others do not wait for them.

#pragma once

#include <unordered_set>
#include <utility>

#include "base/bytes.h"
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
  void begin(const Bytes& thing) EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    while (!taken_.insert(thing).second) ended_.wait(mutex_);
  }
  void end(const Bytes& thing) EXCLUDES(mutex_) {
    {
      const MutexLock lock(mutex_);
      taken_.erase(thing);
    }
    ended_.notify_all();
  }

  Mutex mutex_;
  CondVar ended_;
  std::unordered_set<Bytes> taken_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant
