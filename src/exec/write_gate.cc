#include "exec/write_gate.h"

#include "base/result.h"

namespace kelbrant::exec {

WriteGate::Hold::Hold(WriteGate& gate, Mode mode) : gate_(gate), mode_(mode) { gate_.enter(mode); }

WriteGate::Hold::~Hold() { gate_.leave(mode_); }

void WriteGate::enter(Mode mode) {
  MutexLock lock(mutex_);
  switch (mode) {
    case Mode::kForeground:
      ++foreground_waiting_;
      while (exclusive_ || shared_ > 0) changed_.wait(mutex_);
      --foreground_waiting_;
      exclusive_ = true;
      break;
    case Mode::kBackground:
      ++background_waiting_;
      while (exclusive_ || shared_ > 0 || foreground_waiting_ > 0) changed_.wait(mutex_);
      --background_waiting_;
      exclusive_ = true;
      break;
    case Mode::kShared:
      while (exclusive_ || foreground_waiting_ > 0 || background_waiting_ > 0) {
        changed_.wait(mutex_);
      }
      ++shared_;
      break;
  }
}

void WriteGate::leave(Mode mode) {
  {
    MutexLock lock(mutex_);
    if (mode == Mode::kShared) {
      INVARIANT(shared_ > 0, "shared write gate underflow");
      --shared_;
    } else {
      exclusive_ = false;
    }
  }
  changed_.notify_all();
}

}  // namespace kelbrant::exec
