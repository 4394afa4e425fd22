#include "raft/core/testing/memory_storage.h"

#include <algorithm>
#include <iterator>

namespace kelbrant::raft::core {

using enum StorageError::Kind;

StorageResult<std::vector<Entry>> MemoryStorage::entries(Index low, Index high,
                                                         uint64_t max_bytes) {
  if (low <= base()) return fail(StorageError(kCompacted));
  if (high > last() + 1) return fail(StorageError(kUnavailable));
  if (low >= high) return {};
  auto begin = entries_.begin() + (low - base() - 1);
  auto end = std::next(begin);
  for (uint64_t bytes = begin->size(); ++low < high; ++end) {
    bytes += end->size();
    if (bytes > max_bytes) break;
  }
  return std::vector<Entry>(begin, end);
}

StorageResult<Term> MemoryStorage::term(Index index) {
  if (index < base()) return fail(StorageError(kCompacted));
  if (index > last()) return fail(StorageError(kUnavailable));
  return index == base() ? snapshot_.meta.term : entries_[index - base() - 1].term;
}

StorageResult<Snapshot> MemoryStorage::snapshot(Index request_index) {
  if (base() < request_index || lacks_snapshot()) {
    return fail(StorageError(kTemporarilyUnavailable));
  }
  return snapshot_;
}

void MemoryStorage::append(std::vector<Entry> entries) {
  if (entries.empty()) return;
  Index first = entries.front().index;
  INVARIANT(first > base() && first <= last() + 1, "appended entries join the stored log");
  entries_.resize(first - base() - 1);
  std::ranges::move(entries, std::back_inserter(entries_));
}

void MemoryStorage::compact(Snapshot snapshot) {
  Index index = snapshot.meta.index;
  INVARIANT(index >= base() && index <= last(), "a log is compacted within its bounds");
  entries_.erase(entries_.begin(), entries_.begin() + (index - base()));
  state_.hard_state.commit = std::max(state_.hard_state.commit, index);
  snapshot_ = std::move(snapshot);
  is_lost_ = false;
}

void MemoryStorage::install(Snapshot snapshot, Term doubt) {
  INVARIANT(snapshot.meta.index > base(), "an installed snapshot is newer than the stored one");
  entries_.clear();
  state_.conf = snapshot.meta.conf;
  state_.hard_state.commit = snapshot.meta.index;
  state_.hard_state.doubt = doubt;
  snapshot_ = std::move(snapshot);
  is_lost_ = false;
}

void MemoryStorage::start_anew(SnapshotMeta behind, Term highest) {
  entries_.clear();
  state_.hard_state.commit = behind.index;
  put_in_doubt(highest);
  snapshot_ = {std::move(behind)};
  is_lost_ = true;
}

}  // namespace kelbrant::raft::core
