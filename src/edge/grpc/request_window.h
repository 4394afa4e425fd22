// Flow control for the request of one call: how many more bytes its caller may send.
//
// While its handler does not read, a call buffers at most a small window. A message that does not
// fit into it takes a loan for its whole size, but only while a handler waits for the message. So
// every loan is used up and returned, and calls cannot deadlock over memory that unread messages
// hold. A call that has its connection to itself (HTTP/1.1) gets the loan before its handler reads.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "base/ledger.h"
#include "edge/grpc/caller.h"
#include "edge/grpc/live_call.h"

namespace kelbrant::edge {

class RequestWindow {
 public:
  RequestWindow(EventLoop& loop, Actor& owner) : loop_(loop), owner_(owner) {}

  // The gate has let the call pass. Until then the caller has the small window.
  void open(Tab& tab) { tab_ = &tab; }

  size_t room() const { return room_; }

  void on_received(size_t bytes);

  // `wanted`: the next message is to be received whole, however large.
  void update(const LiveCall::Intake& intake, bool wanted);

  // What the present loan has for the decoded message.
  size_t lent() const { return loan_ && loan_->is_granted() ? kDecodedTimes * message_size_ : 0; }

  void close();

 private:
  // Most requests grow no more than this when they are decoded.
  static constexpr size_t kDecodedTimes = 3;

  uint64_t loan_size() const;

  EventLoop& loop_;
  Actor& owner_;
  Tab* tab_ = nullptr;
  std::optional<Loan> loan_;
  size_t message_size_ = 0;  // that the loan is for
  uint64_t taken_at_loan_ = 0;
  uint64_t received_ = 0;
  size_t read_ahead_ = 0;
  size_t room_ = kCallWindow;
};

}  // namespace kelbrant::edge
