// How long a leader may answer reads from its own state, without asking the others first. Whoever
// has answered a heartbeat lets nobody else lead until the shortest election timeout has passed. So
// for that long after the heartbeat was sent there is no newer state, unless the leader itself
// hands over.
//
// The time may come from any clock. Whoever reads looks at it himself: the driver may be held up.

#pragma once

#include <cstdint>
#include <deque>

#include "raft/core/raw_node.h"

namespace kelbrant::raft::core {

class ReadLease {
 public:
  using Time = int64_t;

  // `tick` is the shortest time between two ticks of any member. The first one after a heartbeat
  // may come at once.
  ReadLease(uint64_t lease_ticks, Time tick)
      : length_(lease_ticks > 0 ? static_cast<Time>(lease_ticks - 1) * tick : 0) {}

  // To be called after each `ready` and `advance_append`, with a time from before.
  void sent_heartbeats(const RawNode& node, Time before);

  // The first moment at which it no longer holds. It ends early, so what this returns is published
  // before any message of the same pass is sent.
  Time end(const RawNode& node);

 private:
  struct Heartbeat {
    uint64_t round;
    Time sent;
  };

  Time length_;
  Term term_ = 0;
  uint64_t newest_round_ = 0;         // of this term
  std::deque<Heartbeat> heartbeats_;  // those that may still be of use
};

}  // namespace kelbrant::raft::core
