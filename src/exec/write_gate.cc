#include "exec/write_gate.h"

#include <utility>

namespace kelbrant::exec {

void WriteGate::enter(Mode mode, std::string_view payer) {
  const auto waiter = std::make_shared<Waiting>(std::string(payer));
  {
    const MutexLock lock(mutex_);
    FairQueue<Waiter>& queue = mode == Mode::kForeground ? clients_ : background_;
    if (!std::exchange(is_taken_, true)) return let_in(queue, waiter->payer);
    queue.push(payer, waiter);
  }
  while (!waiter->turn.wait_for(kPatience)) overtake();
}

void WriteGate::let_in(FairQueue<Waiter>& queue, const std::string& payer) {
  holders_queue_ = &queue;
  holder_ = payer;
  held_since_ = std::chrono::steady_clock::now();
}

void WriteGate::leave() {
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
  next->turn.ring();
}

void WriteGate::enter(LooseHold& hold, Duration patience) {
  enter(hold.mode_, hold.payer_);
  const MutexLock lock(mutex_);
  hold.is_inside_ = true;
  hold.until_ = std::chrono::steady_clock::now() + patience;
  loose_ = &hold;
}

void WriteGate::leave(LooseHold& hold) {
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
  const MutexLock lock(mutex_);
  if (!loose_ || std::chrono::steady_clock::now() < loose_->until_) return;
  loose_->is_inside_ = false;
  loose_ = nullptr;
  hand_over();
}

}  // namespace kelbrant::exec
