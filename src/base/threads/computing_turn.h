// Has the threads that work for one caller take turns at the processors. Only a few of them compute
// at a time, however many calls he makes, and the system shares the processors among the few of
// everybody.
//
//   const ComputingTurn turn(caller.wait());  // the port has one for each handler that it runs
//   ComputingTurn::renew();                   // in long loops
//   ComputingTurn::pass_on();                 // before a wait
//
// Whoever waits for something does not compute, and another has his turn. Afterwards he goes on
// without one, as he may hold what others wait for, up to the next `renew`.

#pragma once

#include <chrono>
#include <string_view>
#include <utility>

#include "base/threads/slots.h"

namespace kelbrant {

// That of the calling thread, which has one at most.
class ComputingTurn {
 public:
  // The caller has as many slots as threads may compute for him at a time.
  explicit ComputingTurn(Slots::Slot slot) : caller_(slot.get()), slot_(std::move(slot)) {
    current_ = this;
  }
  ~ComputingTurn() { current_ = nullptr; }
  ComputingTurn(const ComputingTurn&) = delete;
  ComputingTurn& operator=(const ComputingTurn&) = delete;

  // To be called now and then by what may compute for long, where it holds nothing that others wait
  // for. Lets others of the caller go first if it has computed for a while. A thread that works for
  // no caller needs no turn.
  static void renew() {
    ComputingTurn* const own = current_;
    if (own != nullptr && (!own->slot_ || own->caller_->are_awaited())) own->take_again();
  }

  static void pass_on() {
    if (current_ != nullptr) current_->slot_.reset();
  }

  // Until then the thread computes without a turn: it holds a lock for which all callers wait.
  static void excuse(std::chrono::steady_clock::time_point until) {
    if (current_ != nullptr) current_->excused_until_ = until;
  }

  // Tells apart for whom a thread works; empty for nobody.
  static std::string_view caller();

 private:
  void take_again();

  static constinit thread_local inline ComputingTurn* current_ = nullptr;

  Slots* const caller_;
  Slots::Slot slot_;
  // Longer each time, so that of a thousand searches some end before the others begin. But a new
  // call may have to wait for it.
  static constexpr std::chrono::milliseconds kFirst{100};
  static constexpr std::chrono::milliseconds kLongest{400};
  std::chrono::milliseconds length_ = kFirst;
  std::chrono::steady_clock::time_point until_;  // then it is for others that wait
  std::chrono::steady_clock::time_point excused_until_;
};

}  // namespace kelbrant
