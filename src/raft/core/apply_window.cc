#include "raft/core/apply_window.h"

#include <algorithm>

namespace kelbrant::raft::core {
namespace {

// A quorum can commit entries that this member has not yet written to its own disk.
Index last_to_apply(const Log& log) { return std::min(log.committed(), log.persisted()); }

}  // namespace

bool ApplyWindow::has_entries(const Log& log) const {
  return handed_out_ < last_to_apply(log) && fits(next_size_);
}

StorageResult<std::vector<Entry>> ApplyWindow::take_entries(const Log& log) {
  if (!has_entries(log)) return {};
  std::vector<Entry> entries =
      TRY(log.entries(handed_out_ + 1, last_to_apply(log) + 1, max_bytes_ - bytes_));
  const uint64_t bytes = total_size(entries);
  if (!fits(bytes)) {
    next_size_ = bytes;  // a single entry, which waits for room
    return {};
  }
  skip_to(entries.back().index);
  batches_.push_back({handed_out_, bytes});
  bytes_ += bytes;
  return entries;
}

void ApplyWindow::skip_to(Index index) {
  handed_out_ = index;
  next_size_ = Entry::kOverhead;
}

void ApplyWindow::applied_to(Index index) {
  INVARIANT(index <= handed_out_, "only what was handed out is applied");
  applied_ = std::max(applied_, index);
  for (; !batches_.empty() && batches_.front().last <= applied_; batches_.pop_front()) {
    bytes_ -= batches_.front().bytes;
  }
}

}  // namespace kelbrant::raft::core
