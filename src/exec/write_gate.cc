#include "exec/write_gate.h"

#include <algorithm>

#include "base/result.h"

namespace kelbrant::exec {

void WriteGate::enter(Mode mode) {
  const MutexLock lock(mutex_);
  wait_for_turn(mode);
}

void WriteGate::wait_for_turn(Mode mode) {
  uint32_t& waiting = mode == Mode::kForeground   ? foreground_waiting_
                      : mode == Mode::kBackground ? background_waiting_
                                                  : shared_waiting_;
  const uint64_t overdue_at = entries_ + kMostOvertaking;
  bool is_overdue = false;
  std::optional<Time> since;
  ++waiting;
  while (!is_free_for(mode) || !(is_overdue || goes_first(mode))) {
    wait(since);
    if (!is_overdue && entries_ >= overdue_at) {
      is_overdue = true;
      ++overdue_;
    }
  }
  --waiting;
  if (is_overdue) --overdue_;
  if (mode == Mode::kShared) {
    ++shared_;
  } else {
    exclusive_ = true;
  }
  ++entries_;
}

bool WriteGate::is_free_for(Mode mode) const {
  return !exclusive_ && (mode == Mode::kShared || shared_ == 0);
}

// Whether one who is not overdue may enter before all who wait.
bool WriteGate::goes_first(Mode mode) const {
  if (overdue_ > 0) return false;
  if (mode == Mode::kForeground) return true;
  return foreground_waiting_ == 0 && (mode == Mode::kBackground || background_waiting_ == 0);
}

void WriteGate::leave(Mode mode) {
  {
    const MutexLock lock(mutex_);
    if (mode == Mode::kShared) {
      INVARIANT(shared_ > 0, "shared write gate underflow");
      --shared_;
    } else {
      exclusive_ = false;
    }
  }
  changed_.notify_all();
}

void WriteGate::enter(ScriptHold& script, Duration patience) {
  {
    const MutexLock lock(mutex_);
    wait_for_turn(Mode::kForeground);
    script.is_inside_ = true;
    script.entered_ = std::chrono::steady_clock::now();
    script.patience_ = patience;
    script_ = &script;
  }
  // Wakes those who wait without a timeout, so that they can overtake the script.
  changed_.notify_all();
}

void WriteGate::leave(ScriptHold& script) {
  {
    const MutexLock lock(mutex_);
    if (!script.is_inside_) return;
    script.is_inside_ = false;
    script_ = nullptr;
    exclusive_ = false;
  }
  changed_.notify_all();
}

bool WriteGate::secure(ScriptHold& script) {
  const MutexLock lock(mutex_);
  const bool was_inside = script.is_inside_;
  if (!was_inside) wait_for_turn(Mode::kForeground);
  script.is_inside_ = true;
  script_ = nullptr;
  return was_inside;
}

// Waits until all who wait now have entered. A script that left and entered at once would be inside
// again before they are awake.
void WriteGate::let_others_in() {
  const MutexLock lock(mutex_);
  const uint64_t turn = entries_ + foreground_waiting_ + background_waiting_ + shared_waiting_;
  std::optional<Time> since;
  while (entries_ < turn && foreground_waiting_ + background_waiting_ + shared_waiting_ > 0) {
    wait(since);
  }
}

// Waits until the gate may have changed, and takes a script out of it whose time is up.
void WriteGate::wait(std::optional<Time>& since) {
  if (!since) since = std::chrono::steady_clock::now();
  if (!script_) {
    changed_.wait(mutex_);
    return;
  }
  const Time entered = script_->entered_;
  const Time overtaken =
      std::min(entered + script_->patience_, std::max(entered + kPatience, *since + kLongPatience));
  if (std::chrono::steady_clock::now() < overtaken) {
    changed_.wait_until(mutex_, overtaken);
  } else {
    script_->is_inside_ = false;
    script_ = nullptr;
    exclusive_ = false;
    changed_.notify_all();
  }
}

}  // namespace kelbrant::exec
