#include "exec/write_gate.h"

#include <utility>

namespace kelbrant::exec {

void WriteGate::enter(Mode mode, std::string_view group) {
  const auto waiter = std::make_shared<Doorbell>();
  {
    const MutexLock lock(mutex_);
    if (!std::exchange(is_taken_, true)) return;
    (mode == Mode::kForeground ? clients_ : background_).push(group, waiter);
  }
  while (!waiter->wait_for(kPatience)) overtake_script();
}

void WriteGate::leave() {
  const MutexLock lock(mutex_);
  hand_over();
}

void WriteGate::hand_over() {
  const bool is_overtaken = !background_.empty() && overtaken_ == kMostOvertaking;
  if (!clients_.empty() && !is_overtaken) {
    if (!background_.empty()) ++overtaken_;
    clients_.pop()->ring();
  } else if (!background_.empty()) {
    overtaken_ = 0;
    background_.pop()->ring();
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
