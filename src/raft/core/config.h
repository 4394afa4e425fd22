// The settings of one member. Pre-vote, the leader's quorum check and reads confirmed by a quorum
// are always on.

#pragma once

#include <cstdint>

#include "raft/core/error.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

struct Config {
  NodeId id = 0;

  uint64_t heartbeat_ticks = 20;
  // Each election timeout is drawn from [min, max). A leader's own timeouts last `min`.
  uint64_t election_min_ticks = 100;
  uint64_t election_max_ticks = 200;
  uint64_t seed = 0;  // of those draws; give each member a different one

  // The length of the leader lease. For this long after a heartbeat, its receivers vote for no
  // other candidate (except in a transfer), and the leader may answer reads alone (`ReadLease`). At
  // most `election_min_ticks`, and the same for all members.
  uint64_t lease_ticks = 100;

  // The last index that the state machine has applied: committed entries are handed out from the
  // next one on, or from the log's first entry if that is later. At most the log's last index.
  Index applied = 0;

  // An entry that is larger than a limit travels, or is handed out, alone.
  uint64_t max_append_bytes = 1 << 20;
  uint64_t max_unapplied_bytes = 64 << 20;

  // Backpressure: a follower gets no further entries while this much is unacknowledged. It stores
  // all that has arrived in one write, and its heartbeat replies wait for that.
  uint64_t max_inflight_appends = 256;
  uint64_t max_inflight_bytes = 8 << 20;

  Result<> validate() const;
};

}  // namespace kelbrant::raft::core
