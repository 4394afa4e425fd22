// What this member has proposed as a leader and not yet handed to the apply thread, in the order of
// the log.

#pragma once

#include <deque>
#include <utility>

#include "raft/reply.h"
#include "raft/types.h"

namespace kelbrant::raft {

struct Proposal {
  Index index = 0;
  core::Context context = {};  // of the entry, which tells it from one that replaced it
  // Only one of them is used.
  Reply<Applied> applied = {};
  Reply<ConfState> changed = {};

  void drop() {
    applied.fail_with(Error::Kind::kSteppedDown);
    changed.fail_with(Error::Kind::kSteppedDown);
  }
};

class PendingProposals {
 public:
  void add(Proposal proposal) { pending_.push_back(std::move(proposal)); }

  // The proposal of this committed entry; one without replies if nobody here waits for it.
  Proposal take(const Entry& entry) {
    if (pending_.empty() || pending_.front().index != entry.index) return {};
    Proposal proposal = std::move(pending_.front());
    pending_.pop_front();
    if (proposal.context != entry.context) proposal.drop();
    return proposal;
  }

  // Another leader may replace the entries behind this one.
  void drop_after(Index committed) {
    for (; !pending_.empty() && pending_.back().index > committed; pending_.pop_back()) {
      pending_.back().drop();
    }
  }

 private:
  std::deque<Proposal> pending_;
};

}  // namespace kelbrant::raft
