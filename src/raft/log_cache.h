// The part of a group's log that is kept in memory: the bounds, the term of every entry, and the
// newest entries. So a member that keeps up never reads its log from disk.

#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "raft/types.h"

namespace kelbrant::raft {

class LogCache {
 public:
  // The limit for the newest entries. Those of the last append are always kept.
  static constexpr uint64_t kTailBytes = 4 << 20;

  // An empty log that begins after this entry.
  explicit LogCache(LogId compacted = {}) : terms_{compacted}, last_(compacted.index) {}

  Index first_index() const { return terms_.front().index + 1; }
  Index last_index() const { return last_; }

  // From `first_index() - 1` to `last_index()`.
  Term term(Index index) const;

  // Null unless the entry is among the newest.
  const Entry* find(Index index) const;

  // Lengthens the log by entries of one term that stay on disk.
  void extend_to(LogId last);

  // Replaces all entries from the first new one's index on. `entries` is not empty.
  void append(std::span<const Entry> entries);

  // Drops the entries up to this index.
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
