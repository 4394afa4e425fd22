// What a member does before it starts: it brings its log and its state machine into step. They lie
// in two databases that are synced apart, so after a crash either may be ahead of the other.

#pragma once

#include "raft/dod_storage.h"
#include "raft/error.h"
#include "raft/raft_node.h"
#include "raft/types.h"

namespace kelbrant::raft {

struct Recovered {
  Index applied = 0;  // entries are handed out from behind this one
  Index marker = 0;   // and passed over up to this one
};

Result<Recovered> recover(const GroupParts& parts, DodStorage& storage);

}  // namespace kelbrant::raft
