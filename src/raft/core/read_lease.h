// The leader's read lease: how long it may answer reads from its own state, without a heartbeat
// round first. Members that have answered a heartbeat elect nobody else for `Config::lease_ticks`.
// So for that long after the heartbeat was sent there is no newer leader, unless this one hands
// over.
//
// Times come from a steady clock that goes on while the machine is suspended. Readers check it
// against `end`, as the driver may be delayed.

#pragma once

#include <cstdint>
#include <deque>

#include "raft/core/raw_node.h"

namespace kelbrant::raft::core {

class ReadLease {
 public:
  using Time = int64_t;

  // `tick` is the shortest time between two ticks of any member. The first tick after a heartbeat
  // may come at once, so the lease is one tick shorter.
  ReadLease(uint64_t lease_ticks, Time tick)
      : length_(lease_ticks > 0 ? static_cast<Time>(lease_ticks - 1) * tick : 0) {}

  // To be called after each `ready` and `advance_append`, with a time taken before that call.
  void sent_heartbeats(const RawNode& node, Time before);

  // The moment at which the lease expires. A handover ends it early, so the caller publishes the
  // result before it sends any message of the same pass.
  Time end(const RawNode& node);

 private:
  struct Heartbeat {
    uint64_t round;
    Time sent;
  };

  Time length_;
  Term term_ = 0;
  uint64_t newest_round_ = 0;         // of this term
  std::deque<Heartbeat> heartbeats_;  // whose answers may still extend the lease
};

}  // namespace kelbrant::raft::core
