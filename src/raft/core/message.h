// The messages between the members of a group. They may be lost, repeated and reordered. A
// transport carries every field as it is, and need not know which type uses which.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "raft/core/error.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

// The numbers travel between nodes. Beside each type: the fields it uses.
enum class MessageType : uint8_t {
  kPreVote = 1,          // index, log_term: the last entry; commit, commit_term; voters
  kPreVoteReply = 2,     // as kVoteReply; from one that cannot lead also entries, as kAppend
  kVote = 3,             // as kPreVote; transfer
  kVoteReply = 4,        // index, log_term: as asked; commit, commit_term; reject; in_doubt
  kAppend = 5,           // index, log_term: the entry before `entries`; commit
  kAppendReply = 6,      // index, log_term: the last match; or reject, index, hint, log_term
  kSnapshot = 7,         // snapshot
  kHeartbeat = 8,        // index, log_term: what the receiver has acknowledged; commit; round
  kHeartbeatReply = 9,   // round; commit: the last applied entry
  kReadIndex = 10,       // context
  kReadIndexReply = 11,  // context, index
  kTimeoutNow = 12,      // index, log_term: as kHeartbeat
};

struct Message {
  MessageType type = {};
  NodeId from = 0;
  NodeId to = 0;
  // The sender's term; in a pre-vote and its grant, the term that the election would have.
  Term term = 0;
  Index index = 0;
  Term log_term = 0;
  Index commit = 0;
  Term commit_term = 0;
  // On rejection: the last index at which the logs may still match. `log_term` is then its term.
  Index hint = 0;
  uint64_t round = 0;  // numbers a leader's heartbeats
  bool reject = false;
  bool transfer = false;  // the leader itself asked for this election
  bool in_doubt = false;  // the vote counts only if all voters vote
  std::optional<Context> context = {};
  std::vector<NodeId> voters = {};  // of a candidate whose log is empty
  std::vector<Entry> entries = {};
  std::shared_ptr<const Snapshot> snapshot = {};
};

// Fails for a message that no member could have sent, whatever its state. `RawNode::step` checks
// this itself.
Result<> check_well_formed(const Message& message);

}  // namespace kelbrant::raft::core
