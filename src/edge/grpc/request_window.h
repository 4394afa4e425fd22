// Flow control for the request of one call: how many more bytes its caller may send.
//
// While its handler does not read, a call buffers at most a small window. A message that does not
// fit into it is lent room for its whole size, but only while a handler waits for the message. So
// every loan is used up and returned, and calls cannot deadlock over memory that unread messages
// hold. A call that has its connection to itself (HTTP/1.1) gets the loan before its handler reads.

#pragma once

#include <cstddef>
#include <cstdint>

#include "edge/grpc/caller.h"
#include "edge/grpc/live_call.h"
#include "edge/runtime/quota.h"
#include "edge/runtime/shared_quota.h"

namespace kelbrant::edge {

class RequestWindow {
 public:
  RequestWindow(Caller& caller, Traffic traffic, Actor& owner)
      : read_ahead_(caller.read_ahead, owner),
        loan_(caller.large_messages, owner),
        loan_of_port_(caller.dispatcher.large_messages(traffic), caller.loop, owner),
        replies_read_(caller.unsent_replies, owner) {}

  size_t room() const { return room_; }

  void on_received(size_t bytes);

  // `wanted`: the next message is to be received whole, however large.
  void update(const LiveCall::Intake& intake, bool wanted);

  void close();

 private:
  void return_loan();

  Claim read_ahead_;
  Claim loan_;
  SharedClaim loan_of_port_;  // the same amount of the port: a loan needs both
  Claim replies_read_;        // of size 0: waits while too many replies are unsent
  uint64_t taken_at_loan_ = 0;
  uint64_t received_ = 0;
  size_t room_ = kCallWindow;
};

}  // namespace kelbrant::edge
