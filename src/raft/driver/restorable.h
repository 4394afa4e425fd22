// Whether a state machine may be thrown away.

#pragma once

#include "raft/dod_storage.h"
#include "raft/error.h"
#include "raft/snapshot_store.h"
#include "raft/types.h"

namespace kelbrant::raft {

// Fails unless a state machine that starts empty gets back all that it had applied up to the
// marker. A lone voter has only its own image and log, so both are read. Others can be sent what
// they lack.
Result<> check_restores(DodStorage& log, SnapshotStore& images, GroupId group, NodeId node,
                        Index marker);

}  // namespace kelbrant::raft
