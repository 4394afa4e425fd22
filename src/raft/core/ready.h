// What a member reports to the code that drives it, and the work it asks of that code.

#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "raft/core/message.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

enum class Role { kFollower, kCandidate, kLeader, kPreCandidate };

constexpr std::string_view role_name(Role role) {
  constexpr std::string_view kNames[] = {"Follower", "Candidate", "Leader", "PreCandidate"};
  return kNames[static_cast<int>(role)];
}

struct SoftState {
  std::optional<NodeId> leader = {};
  Role role = Role::kFollower;

  bool operator==(const SoftState&) const = default;
};

// What a leader knows of another member.
struct MemberProgress {
  NodeId id = 0;
  Index match = 0;         // its log is durable up to here; 0 until it has told this leader
  bool answering = false;  // it has told `match`, and was heard within an election timeout
  bool can_serve = true;   // it has applied nearly all that is committed

  bool operator==(const MemberProgress&) const = default;
};

// The read with this context may be served once the member has applied `index`.
struct ReadState {
  Context context = {};
  Index index = 0;
};

// One pass of work. The caller may take and move whatever it likes out of it.
struct Ready {
  // To be handled at any time.
  std::optional<SoftState> soft_state;  // if it changed
  std::vector<ReadState> read_states;
  std::vector<Entry> committed_entries;  // to apply, in order; all are durable here already
  std::vector<Message> early_messages;   // best sent first, so that they overlap the write

  // The write: first the snapshot, which replaces the log, the configuration and the state machine;
  // then, atomically, the entries, which replace all from their first index on, and the hard state.
  std::shared_ptr<const Snapshot> snapshot;
  std::vector<Entry> entries;
  std::optional<HardState> hard_state;  // if it changed, and always with `must_sync`
  // False if at most the commit index moved. Nothing needs to be written then.
  bool must_sync = false;

  // To be sent only once the write is durable.
  std::vector<Message> late_messages;
};

// The work that follows from a durable write. It needs no further write.
struct LightReady {
  std::optional<Index> commit;  // if it moved
  std::vector<Entry> committed_entries;
  std::vector<Message> messages;
};

}  // namespace kelbrant::raft::core
