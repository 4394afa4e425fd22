// Reads that wait, first for the leader to name their index and then for this member to apply it.
// A change of leader does not touch them: they resolve or expire.

#pragma once

#include <map>

#include "raft/core/ready.h"
#include "raft/mailbox.h"
#include "raft/types.h"

namespace kelbrant::raft {

class PendingReads {
 public:
  void add(const core::Context& context, msg::ReadIndex read);
  void set_index(const core::ReadState& state);

  void resolve(Index applied);
  void expire(Instant now);

 private:
  std::map<core::Context, msg::ReadIndex> without_index_;
  std::multimap<Index, msg::ReadIndex> by_index_;
};

}  // namespace kelbrant::raft
