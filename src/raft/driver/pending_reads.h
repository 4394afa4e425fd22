// Reads that wait, first for the leader to name their index and then for this member to apply it.

#pragma once

#include <map>

#include "base/function_ref.h"
#include "raft/core/ready.h"
#include "raft/mailbox.h"
#include "raft/types.h"

namespace kelbrant::raft {

class PendingReads {
 public:
  void add(const core::Context& context, msg::ReadIndex read);
  void set_index(const core::ReadState& state);

  void resolve(Index applied);

  // `step_down` fails the leader's reads, `expire` those past their deadline, and `stop` all. They
  // call `gone` for each read that no longer needs an index.
  using Gone = FunctionRef<void(const core::Context&)>;
  void step_down(Gone gone);
  void expire(Instant now, Gone gone);
  void stop(Gone gone);

 private:
  template <typename Ends>
  void fail_if(Ends ends, Error::Kind why, Gone gone);

  std::map<core::Context, msg::ReadIndex> without_index_;
  std::multimap<Index, msg::ReadIndex> by_index_;
};

}  // namespace kelbrant::raft
