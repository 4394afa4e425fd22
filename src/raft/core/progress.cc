#include "raft/core/progress.h"

#include <algorithm>

namespace kelbrant::raft::core {

bool Progress::append_due(Index last, Index commit) const {
  if (mode_ == Mode::kSnapshotting) return false;
  if (prompted_) return true;
  return mode_ == Mode::kStreaming && has_room() && (next_ <= last || sent_commit_ < commit);
}

void Progress::sent_append(std::span<const Entry> entries, Index commit) {
  prompted_ = false;
  sent_commit_ = commit;
  if (mode_ == Mode::kStreaming && !entries.empty()) {
    const uint64_t bytes = total_size(entries);
    next_ += entries.size();
    inflight_.push_back({next_ - 1, bytes});
    inflight_bytes_ += bytes;
  }
}

void Progress::sent_snapshot(Index index, uint64_t give_up_at) {
  enter(Mode::kSnapshotting, index + 1);
  give_up_at_ = give_up_at;
}

void Progress::pause() {
  enter(Mode::kProbing, next_);
  prompted_ = false;
}

void Progress::acknowledged(Index index) {
  match_ = std::max(match_, index);
  for (; !inflight_.empty() && inflight_.front().last <= match_; inflight_.pop_front()) {
    inflight_bytes_ -= inflight_.front().bytes;
  }
  if (match_ + 1 < next_) return;
  if (mode_ != Mode::kStreaming) {
    enter(Mode::kStreaming, match_ + 1);
    sent_commit_ = 0;  // the commit index in a probe may not have arrived
  }
  next_ = match_ + 1;
}

void Progress::rejected(Index index, Index possible_match) {
  bool outdated = index <= match_ || mode_ == Mode::kSnapshotting ||
                  (mode_ == Mode::kProbing && index != next_ - 1);
  if (outdated) return;
  enter(Mode::kProbing, std::max(match_, std::min(possible_match, index - 1)) + 1);
}

// If appends were lost, the member rejects the next one, even if empty, and hints where to resume.
void Progress::answered_heartbeat(Index last) {
  if (mode_ == Mode::kProbing || match_ < last) prompted_ = true;
}

void Progress::unreachable() {
  if (mode_ == Mode::kStreaming) {
    enter(Mode::kProbing, match_ + 1);
  } else {
    pause();
  }
}

// Gives up waiting for the answer to a snapshot. The next probe shows whether only that was lost.
void Progress::tick(uint64_t now) {
  if (mode_ == Mode::kSnapshotting && now >= give_up_at_) pause();
}

void Progress::enter(Mode mode, Index next) {
  mode_ = mode;
  next_ = next;
  prompted_ = mode == Mode::kProbing;
  inflight_.clear();
  inflight_bytes_ = 0;
}

}  // namespace kelbrant::raft::core
