// What a group's log keeps in memory, so that a member that keeps up never reads its disk: the
// bounds, the term of every entry, and the newest entries themselves.

#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "raft/types.h"

namespace kelbrant::raft {

class LogCache {
 public:
  // So much of the newest entries is kept, and always those of the last append.
  static constexpr uint64_t kTailBytes = 4 << 20;

  // An empty log behind this entry.
  explicit LogCache(LogId compacted = {}) : terms_{compacted}, last_(compacted.index) {}

  Index first_index() const { return terms_.front().index + 1; }
  Index last_index() const { return last_; }

  // From `first_index() - 1` to `last_index()`.
  Term term(Index index) const;

  // Null unless the entry is among the newest.
  const Entry* find(Index index) const;

  // Lengthens the log by entries of one term that stay on disk.
  void extend_to(LogId last);

  // The entries, of which there are some, replace all from their first index on.
  void append(std::span<const Entry> entries);

  // Forgets all up to this index of the log.
  void compact(Index index);

 private:
  void drop_oldest();

  // The entry before the first, then the first entry of each later term.
  std::vector<LogId> terms_;
  Index last_;
  std::deque<Entry> tail_;  // ends at `last_`
  uint64_t tail_bytes_ = 0;
};

}  // namespace kelbrant::raft
