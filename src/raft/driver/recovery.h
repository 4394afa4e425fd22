// Crash recovery: brings a member's log and state machine into step before it starts. They are in
// two databases that are synced separately, so after a crash either may be ahead of the other.

#pragma once

#include "raft/dod_storage.h"
#include "raft/error.h"
#include "raft/raft_node.h"
#include "raft/types.h"

namespace kelbrant::raft {

// Returns the last entry that the state machine has applied. If the log does not continue it, the
// log starts anew there, and the member is in doubt (docs/consensus.md).
Result<Index> recover(const GroupParts& parts, DodStorage& storage);

// Whether the state machine may be thrown away: fails unless one that starts empty gets back all
// that this one had applied up to the marker. A lone voter has only its own image and log, so both
// are read. Others can be sent what they lack.
Result<> check_restores(DodStorage& log, SnapshotStore& images, GroupId group, NodeId node,
                        Index marker);

}  // namespace kelbrant::raft
