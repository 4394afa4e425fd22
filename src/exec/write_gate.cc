#include "exec/write_gate.h"

#include <algorithm>
#include <span>
#include <utility>

#include "base/result.h"

namespace kelbrant::exec {

void WriteGate::enter(Mode mode) {
  const MutexLock lock(mutex_);
  wait_for_turn(mode);
}

void WriteGate::wait_for_turn(Mode mode) {
  Queue& own = queues_[std::to_underlying(mode)];
  std::optional<Time> since;
  ++own.waiting;
  while (!is_free_for(mode) || next() != mode) wait(since);
  --own.waiting;
  own.overtaken = 0;
  for (Queue& later : std::span(queues_).subspan(std::to_underlying(mode) + 1)) {
    if (later.waiting > 0) ++later.overtaken;
  }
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

// Of those who wait, the mode that may enter.
WriteGate::Mode WriteGate::next() const {
  auto next = std::ranges::find_if(
      queues_, [](const Queue& queue) { return queue.overtaken >= kMostOvertaking; });
  if (next == queues_.end()) {
    next = std::ranges::find_if(queues_, [](const Queue& queue) { return queue.waiting > 0; });
  }
  return static_cast<Mode>(next - queues_.begin());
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
  const uint64_t turn = entries_ + all_waiting();
  std::optional<Time> since;
  while (entries_ < turn && all_waiting() > 0) wait(since);
}

uint32_t WriteGate::all_waiting() const {
  uint32_t all = 0;
  for (const Queue& queue : queues_) all += queue.waiting;
  return all;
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
