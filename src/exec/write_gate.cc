#include "exec/write_gate.h"

#include <utility>

namespace kelbrant::exec {

void WriteGate::enter(Mode mode, std::string_view group) {
  const auto waiter = std::make_shared<Waiting>(std::string(group));
  {
    const MutexLock lock(mutex_);
    if (!std::exchange(is_taken_, true)) return let_in(waiter->group);
    (mode == Mode::kForeground ? clients_ : background_).push(group, waiter);
  }
  while (!waiter->turn.wait_for(kPatience)) overtake_script();
}

void WriteGate::let_in(const std::string& group) {
  holder_ = group;
  held_since_ = std::chrono::steady_clock::now();
}

void WriteGate::leave() {
  const MutexLock lock(mutex_);
  hand_over();
}

void WriteGate::hand_over() {
  const auto held = std::chrono::steady_clock::now() - held_since_;
  clients_.charge(holder_, std::chrono::duration_cast<std::chrono::microseconds>(held).count());
  const auto ring = [&](const Waiter& next) {
    let_in(next->group);
    next->turn.ring();
  };
  const bool is_overtaken = !background_.empty() && overtaken_ == kMostOvertaking;
  if (!clients_.empty() && !is_overtaken) {
    if (!background_.empty()) ++overtaken_;
    ring(clients_.pop());
  } else if (!background_.empty()) {
    overtaken_ = 0;
    ring(background_.pop());
  } else {
    is_taken_ = false;
  }
}

void WriteGate::enter(ScriptHold& script, Duration patience) {
  enter(Mode::kForeground, script.group_);
  const MutexLock lock(mutex_);
  script.is_inside_ = true;
  script.until_ = std::chrono::steady_clock::now() + patience;
  script_ = &script;
}

void WriteGate::leave(ScriptHold& script) {
  const MutexLock lock(mutex_);
  if (!std::exchange(script.is_inside_, false)) return;
  script_ = nullptr;
  hand_over();
}

bool WriteGate::secure(ScriptHold& script) {
  {
    const MutexLock lock(mutex_);
    if (script.is_inside_) {
      script_ = nullptr;
      return true;
    }
  }
  enter(Mode::kForeground, script.group_);
  const MutexLock lock(mutex_);
  script.is_inside_ = true;
  return false;
}

// Takes a script whose time is up out of the gate.
void WriteGate::overtake_script() {
  const MutexLock lock(mutex_);
  if (!script_ || std::chrono::steady_clock::now() < script_->until_) return;
  script_->is_inside_ = false;
  script_ = nullptr;
  hand_over();
}

}  // namespace kelbrant::exec
