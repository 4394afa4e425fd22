// Crash recovery: brings a member's log and state machine into step before it starts. They are in
// two databases that are synced separately, so after a crash either may be ahead of the other.

#pragma once

#include "raft/dod_storage.h"
#include "raft/error.h"
#include "raft/raft_node.h"
#include "raft/types.h"

namespace kelbrant::raft {

struct Recovered {
  Index applied = 0;  // committed entries are handed out after this one
  Index marker = 0;   // and skipped up to this one, as already applied
};

Result<Recovered> recover(const GroupParts& parts, DodStorage& storage);

}  // namespace kelbrant::raft
