// How many more request bytes one call may be sent.
//
// A call that nobody reads never holds more than its small window. A message that does not fit into
// that gets a loan of its whole size, and only while someone is waiting for it. So every loan can
// be completed and is then paid back, and no call waits for memory that an unread one holds.
// A call that has its connection to itself (HTTP/1.1) gets the loan without being read.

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
  RequestWindow(Caller& caller, Actor& owner)
      : read_ahead_(caller.read_ahead, owner),
        loan_(caller.large_messages, owner),
        loan_of_port_(caller.dispatcher.large_messages(), caller.loop, owner),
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
  SharedClaim loan_of_port_;  // as much again: the loan counts once both are granted
  Claim replies_read_;        // holds nothing: a place in line while too many replies are unsent
  uint64_t taken_at_loan_ = 0;
  uint64_t received_ = 0;
  size_t room_ = kCallWindow;
};

}  // namespace kelbrant::edge
