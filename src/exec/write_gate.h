// Says which commits of a shard may run at the same time, so that what a builder has read still
// holds when its batch is proposed. Whoever waits to write alone goes before those who share, and
// clients go before background work.

#pragma once

#include <cstdint>

#include "base/threads/mutex.h"

namespace kelbrant::exec {

class WriteGate {
 public:
  enum class Mode : uint8_t {
    kForeground,  // alone; waits only for those who are in
    kBackground,  // alone; lets every waiting foreground writer go first
    kShared,      // with others of this mode; lets every writer that waits to be alone go first
  };

  // A place inside the gate, until it is dropped.
  class Hold {
   public:
    Hold(WriteGate& gate, Mode mode);
    ~Hold();
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

   private:
    WriteGate& gate_;
    const Mode mode_;
  };

 private:
  void enter(Mode mode) EXCLUDES(mutex_);
  void leave(Mode mode) EXCLUDES(mutex_);

  Mutex mutex_;
  CondVar changed_;
  uint32_t shared_ GUARDED_BY(mutex_) = 0;
  bool exclusive_ GUARDED_BY(mutex_) = false;
  uint32_t foreground_waiting_ GUARDED_BY(mutex_) = 0;
  uint32_t background_waiting_ GUARDED_BY(mutex_) = 0;
};

}  // namespace kelbrant::exec
