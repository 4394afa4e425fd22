// The replies of commands or membership changes that this member has proposed as a leader and not
// yet handed to the apply thread.

#pragma once

#include <deque>
#include <utility>

#include "raft/reply.h"
#include "raft/types.h"

namespace kelbrant::raft {

template <typename T>
class PendingProposals {
 public:
  void add(LogId entry, Reply<T> reply) { pending_.emplace_back(entry, std::move(reply)); }

  // The reply that waits for this committed entry; an empty one if there is none.
  Reply<T> take(const Entry& entry) {
    if (pending_.empty() || pending_.front().first.index != entry.index) return {};
    auto [proposed, reply] = std::move(pending_.front());
    pending_.pop_front();
    if (proposed.term == entry.term) return std::move(reply);
    reply.fail_with(Error::Kind::kSteppedDown);
    return {};
  }

  // Another leader may replace the entries behind this one.
  void drop_after(Index committed) {
    for (; !pending_.empty() && pending_.back().first.index > committed; pending_.pop_back()) {
      pending_.back().second.fail_with(Error::Kind::kSteppedDown);
    }
  }

 private:
  std::deque<std::pair<LogId, Reply<T>>> pending_;
};

}  // namespace kelbrant::raft
