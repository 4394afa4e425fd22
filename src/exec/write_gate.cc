#include "exec/write_gate.h"

#include <algorithm>
#include <utility>

#include "base/threads/computing_turn.h"
#include "base/threads/short_wait.h"

namespace kelbrant::exec {

void WriteGate::enter(Mode mode, std::string_view payer) {
  ComputingTurn::excuse(std::chrono::steady_clock::time_point::max());
  Waiting self{std::string(payer)};
  {
    const MutexLock lock(mutex_);
    FairQueue<Waiter>& queue = mode == Mode::kForeground ? clients_ : background_;
    if (!std::exchange(is_taken_, true)) return let_in(queue, self.payer);
    queue.push(payer, &self);
    watcher_ = &self;  // whoever comes is awake anyway
  }
  const ShortWait wait;
  wait.poll([&] { return self.is_inside.load(); });
  const MutexLock lock(mutex_);
  while (!self.is_inside) {
    if (watcher_ == &self) {
      watch_clock(self.called);
    } else {
      self.called.wait(mutex_);
    }
  }
  if (watcher_ != &self) return;
  watcher_ = !clients_.empty()      ? clients_.last()
             : !background_.empty() ? background_.last()
                                    : nullptr;
  if (watcher_) watcher_->called.notify_one();
}

void WriteGate::watch_clock(CondVar& called) {
  auto next_look = std::chrono::steady_clock::now() + kPatience;
  if (loose_) next_look = std::min(next_look, loose_->until_);
  if (!called.wait_until(mutex_, next_look)) overtake();
}

void WriteGate::let_in(FairQueue<Waiter>& queue, const std::string& payer) {
  holders_queue_ = &queue;
  holder_ = payer;
  held_since_ = std::chrono::steady_clock::now();
}

void WriteGate::leave() {
  ComputingTurn::excuse({});
  const MutexLock lock(mutex_);
  hand_over();
}

void WriteGate::hand_over() {
  const auto held = std::chrono::steady_clock::now() - held_since_;
  holders_queue_->charge(holder_,
                         std::chrono::duration_cast<std::chrono::microseconds>(held).count());
  const bool is_overtaken = !background_.empty() && overtaken_ == kMostOvertaking;
  FairQueue<Waiter>& queue = clients_.empty() || is_overtaken ? background_ : clients_;
  if (queue.empty()) {
    is_taken_ = false;
    return;
  }
  if (&queue == &background_) {
    overtaken_ = 0;
  } else if (!background_.empty()) {
    ++overtaken_;
  }
  const Waiter next = queue.pop();
  let_in(queue, next->payer);
  next->is_inside = true;
  next->called.notify_one();
}

void WriteGate::enter(LooseHold& hold, Duration patience) {
  enter(hold.mode_, hold.payer_);
  const MutexLock lock(mutex_);
  hold.is_inside_ = true;
  hold.until_ = std::chrono::steady_clock::now() + patience;
  ComputingTurn::excuse(hold.until_);
  loose_ = &hold;
}

void WriteGate::leave(LooseHold& hold) {
  ComputingTurn::excuse({});
  const MutexLock lock(mutex_);
  if (!std::exchange(hold.is_inside_, false)) return;
  loose_ = nullptr;
  hand_over();
}

bool WriteGate::secure(LooseHold& hold) {
  {
    const MutexLock lock(mutex_);
    if (hold.is_inside_) {
      loose_ = nullptr;
      ComputingTurn::excuse(std::chrono::steady_clock::time_point::max());
      return true;
    }
  }
  enter(hold.mode_, hold.payer_);
  const MutexLock lock(mutex_);
  hold.is_inside_ = true;
  return false;
}

// Takes one whose time is up out of the gate.
void WriteGate::overtake() {
  if (!loose_ || std::chrono::steady_clock::now() < loose_->until_) return;
  loose_->is_inside_ = false;
  loose_ = nullptr;
  hand_over();
}

}  // namespace kelbrant::exec
