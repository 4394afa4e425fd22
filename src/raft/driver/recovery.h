// Crash recovery: brings a member's log and state machine into step before it starts. They are in
// two databases that are synced separately, so after a crash either may be ahead of the other.

#pragma once

#include <optional>
#include <vector>

#include "raft/dod_storage.h"
#include "raft/error.h"
#include "raft/raft_node.h"
#include "raft/types.h"

namespace kelbrant::raft {

// Returns the last entry that the state machine has applied. If the log does not continue it, the
// log starts anew there, and the member is in doubt (docs/consensus.md).
Result<Index> recover(const GroupParts& parts, DodStorage& storage);

// What is known of a group apart from its log and its state.
struct KnownGroup {
  GroupId group = 0;
  NodeId node = 0;             // this one
  std::vector<NodeId> voters;  // used only if the log knows none, as it is lost
};

// Fails if one that starts empty in place of the state machine would not get back all that this one
// had applied up to the marker; without one, it cannot tell how far it had come. A lone voter has
// only its own image and log, so both are read. Others can be sent what they lack.
//
// Returns the entry with which the new one surely has all that the old one had. There is none if
// the log of a lone voter may have lost its end.
Result<std::optional<LogId>> check_restores(DodStorage& log, SnapshotStore& images,
                                            const KnownGroup& known, std::optional<LogId> marker);

}  // namespace kelbrant::raft
