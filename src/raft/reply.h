// Carries an answer from a group's threads back to the caller. Every request is answered exactly
// once: a reply that is dropped unsent answers "raft driver stopped".

#pragma once

#include <chrono>
#include <concepts>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "base/threads/doorbell.h"
#include "base/threads/wait_order.h"
#include "raft/error.h"

namespace kelbrant::raft {

template <typename T = void>
class Reply {
 public:
  // For a request whose answer nobody wants.
  Reply() = default;

  // The callback runs on one of the group's threads, or on the caller's if the group has stopped.
  // It may make further requests, or hold the last handle of the group, but must not block.
  template <std::invocable<Result<T>> Callback>
  Reply(Callback callback) : callback_(std::move(callback)) {}

  Reply(Reply&& other) noexcept : callback_(std::exchange(other.callback_, nullptr)) {}
  Reply& operator=(Reply other) noexcept {
    callback_.swap(other.callback_);
    return *this;
  }
  ~Reply() {
    if (callback_) fail_with(Error::Kind::kStopped);
  }

  // True until it is sent.
  explicit operator bool() const { return static_cast<bool>(callback_); }

  void send(Result<T> answer) {
    if (auto callback = std::exchange(callback_, nullptr)) callback(std::move(answer));
  }
  void fail_with(Error::Kind kind) { send(fail(Error(kind))); }

 private:
  std::move_only_function<void(Result<T>)> callback_;
};

// An answer that a plain thread waits for. It may be dropped before the answer has come.
template <typename T = void>
class Awaited {
 public:
  // To be given to one request.
  Reply<T> reply() {
    return [slot = slot_](Result<T> answer) {
      slot->answer = std::move(answer);
      slot->ring();
    };
  }

  // Takes the answer.
  Result<T> wait() {
    WaitOrder::check(Wait::kCommit);
    slot_->wait();
    return std::move(*slot_->answer);
  }

  // True if the answer is there to be taken before the timeout is over.
  bool arrives_within(std::chrono::nanoseconds timeout) { return slot_->wait_for(timeout); }

 private:
  struct Slot : Doorbell {
    std::optional<Result<T>> answer;  // written before the ring, read after it
  };

  std::shared_ptr<Slot> slot_ = std::make_shared<Slot>();
};

}  // namespace kelbrant::raft
