// The committed entries that are handed out and not yet applied. It is bounded in bytes, or a
// member that catches up faster than it applies would hold its whole log in memory.

#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "raft/core/error.h"
#include "raft/core/log.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

class ApplyWindow {
 public:
  ApplyWindow(Index applied, uint64_t max_bytes)
      : applied_(applied), handed_out_(applied), max_bytes_(max_bytes) {}

  Index applied() const { return applied_; }
  Index handed_out() const { return handed_out_; }

  bool has_entries(const Log& log) const;
  StorageResult<std::vector<Entry>> take_entries(const Log& log);
  // A snapshot was handed out in place of the entries up to this index.
  void skip_to(Index index);
  void applied_to(Index index);

 private:
  struct Batch {
    Index last;
    uint64_t bytes;
  };

  bool fits(uint64_t bytes) const { return batches_.empty() || bytes_ + bytes <= max_bytes_; }

  Index applied_;
  Index handed_out_;
  uint64_t max_bytes_;
  std::deque<Batch> batches_;
  uint64_t bytes_ = 0;
  uint64_t next_size_ = Entry::kOverhead;  // the least that the next entry is known to need
};

}  // namespace kelbrant::raft::core
