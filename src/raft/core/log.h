// A member's log as the protocol sees it: what the storage holds, then the tail that is still to be
// written, or a received snapshot in place of both.
//
// The terms of all entries and the places of membership changes are kept in memory, so no decision
// reads the storage and none can fail. Only fetching entries and snapshots does.

#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "raft/core/error.h"
#include "raft/core/storage.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

class Log {
 public:
  // `applied` is at least the storage's first index - 1.
  static StorageResult<Log> open(Storage& storage, Index applied);

  Index last_index() const { return last_; }
  Term last_term() const { return runs_.back().term; }
  Index committed() const { return committed_; }
  Index persisted() const { return persisted_; }

  // Empty beyond the last index, and before the snapshot that the log was opened or restored with.
  std::optional<Term> term(Index index) const;
  bool matches(Index index, Term term) const { return this->term(index) == term; }
  bool is_forgotten(Index index) const { return index < runs_.front().first; }

  // The last index at which this log could match another one that has `term` at `index`.
  Index last_possible_match(Index index, Term term) const;

  // The first membership change behind `index` that is not yet applied; null if there is none.
  const Entry* change_after(Index index) const;
  bool has_committed_change_after(Index index) const;

  StorageResult<std::vector<Entry>> entries(Index low, Index high, uint64_t max_bytes) const;
  StorageResult<Snapshot> snapshot(Index request_index) const;

  // Replaces the entry at that index and all behind it, none of them committed.
  void append(Entry entry);
  // Replaces the whole log, which is then committed up to the snapshot's index.
  void restore(std::shared_ptr<const Snapshot> snapshot);
  // Forgets the entries that cannot lie in one log with this committed one. The storage keeps them
  // until others replace them. False if there are none.
  bool drop_rivals_of(Index committed, Term term);
  void commit_to(Index index);
  void applied_to(Index index);

  const std::shared_ptr<const Snapshot>& unwritten_snapshot() const { return snapshot_; }
  bool has_unwritten() const { return snapshot_ || !tail_.empty(); }
  // Hands over the unwritten tail. Until `end_write`, no entries are appended or fetched.
  std::vector<Entry> begin_write();
  void end_write();

 private:
  // The entries from `first` to the start of the next run have this term.
  struct Run {
    Index first;
    Term term;
  };

  explicit Log(Storage& storage) : storage_(&storage) {}
  StorageResult<> load_runs(Index base);
  StorageResult<> load_changes(Index applied);
  void truncate_from(Index index);
  Index tail_start() const { return last_ + 1 - tail_.size(); }

  Storage* storage_;
  std::shared_ptr<const Snapshot> snapshot_;
  std::vector<Entry> tail_;
  std::vector<Run> runs_;      // never empty; the first starts at a committed index
  std::deque<Entry> changes_;  // the membership entries that are not yet applied
  Index last_ = 0;
  Index committed_ = 0;
  Index persisted_ = 0;
};

}  // namespace kelbrant::raft::core
