// The replies of commands or membership changes that this member has proposed and not yet handed to
// the apply thread. All are of the term that it leads, so they commit in the order they were made.

#pragma once

#include <deque>
#include <utility>

#include "raft/reply.h"
#include "raft/types.h"

namespace kelbrant::raft {

template <typename T>
class PendingProposals {
 public:
  void add(const core::Context& context, Reply<T> reply) {
    pending_.emplace_back(context, std::move(reply));
  }

  // The reply that waits for this committed entry; an empty one if there is none.
  Reply<T> take(const Entry& entry) {
    if (pending_.empty() || pending_.front().first != entry.context) return {};
    Reply<T> reply = std::move(pending_.front().second);
    pending_.pop_front();
    return reply;
  }

  void step_down() {
    for (auto& [context, reply] : pending_) reply.fail_with(Error::Kind::kSteppedDown);
    pending_.clear();
  }

 private:
  std::deque<std::pair<core::Context, Reply<T>>> pending_;
};

}  // namespace kelbrant::raft
