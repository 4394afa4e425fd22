#include "raft/core/log.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace kelbrant::raft::core {
namespace {

constexpr uint64_t kScanBytes = 4 << 20;

}  // namespace

StorageResult<Log> Log::open(Storage& storage, Index applied) {
  Log log(storage);
  log.last_ = log.persisted_ = TRY(storage.last_index());
  log.committed_ = applied;
  TRY(log.load_runs(TRY(storage.first_index()) - 1));
  TRY(log.load_changes(applied));
  return log;
}

// Terms never fall along a log, so bisection finds where each one ends.
StorageResult<> Log::load_runs(Index base) {
  for (Index first = base; first <= last_;) {
    Term term = TRY(storage_->term(first));
    runs_.push_back({first, term});
    Index beyond = last_ + 1;
    for (++first; first < beyond;) {
      Index middle = first + (beyond - first) / 2;
      if (TRY(storage_->term(middle)) == term) {
        first = middle + 1;
      } else {
        beyond = middle;
      }
    }
  }
  return {};
}

StorageResult<> Log::load_changes(Index applied) {
  for (Index next = applied + 1; next <= last_;) {
    std::vector<Entry> batch = TRY(entries(next, last_ + 1, kScanBytes));
    for (const Entry& entry : batch) {
      if (entry.is_change()) changes_.push_back(entry);
    }
    next += batch.size();
  }
  return {};
}

std::optional<Term> Log::term(Index index) const {
  if (index > last_ || is_forgotten(index)) return std::nullopt;
  if (index >= runs_.back().first) return runs_.back().term;
  return std::prev(std::ranges::upper_bound(runs_, index, {}, &Run::first))->term;
}

Index Log::last_possible_match(Index index, Term term) const {
  index = std::min(index, last_);
  auto later = std::ranges::upper_bound(runs_, term, {}, &Run::term);
  return later == runs_.end() ? index : std::min(index, later->first - 1);
}

const Entry* Log::change_after(Index index) const {
  const auto change = std::ranges::upper_bound(changes_, index, {}, &Entry::index);
  return change == changes_.end() ? nullptr : &*change;
}

bool Log::has_committed_change_after(Index index) const {
  const Entry* const change = change_after(index);
  return change && change->index <= committed_;
}

StorageResult<std::vector<Entry>> Log::entries(Index low, Index high, uint64_t max_bytes) const {
  std::vector<Entry> found;
  uint64_t bytes = 0;
  if (low < tail_start()) {
    Index stored_end = std::min(high, tail_start());
    found = TRY(storage_->entries(low, stored_end, max_bytes));
    if (found.empty()) return fail(StorageError(StorageError::Kind::kUnavailable));
    low += found.size();
    if (low < stored_end || low == high) return found;
    bytes = total_size(found);
  }
  auto begin = tail_.begin() + (low - tail_start());
  auto end = begin;
  for (; low < high; ++low, ++end) {
    bytes += end->size();
    if (bytes > max_bytes && (end != begin || !found.empty())) break;
  }
  found.insert(found.end(), begin, end);
  return found;
}

StorageResult<Snapshot> Log::snapshot(Index request_index) const {
  return storage_->snapshot(request_index);
}

void Log::append(Entry entry) {
  INVARIANT(entry.index > committed_ && entry.index <= last_ + 1,
            "an entry joins the log behind the commit index and leaves no gap");
  if (entry.index <= last_) truncate_from(entry.index);
  last_ = entry.index;
  if (entry.term != last_term()) runs_.push_back({entry.index, entry.term});
  if (entry.is_change()) changes_.push_back(entry);
  tail_.push_back(std::move(entry));
}

void Log::truncate_from(Index index) {
  tail_.resize(index - std::min(index, tail_start()));
  while (runs_.back().first >= index) runs_.pop_back();
  while (!changes_.empty() && changes_.back().index >= index) changes_.pop_back();
  persisted_ = std::min(persisted_, index - 1);
}

bool Log::drop_rivals_of(Index committed, Term term) {
  if (committed <= committed_ || matches(committed, term)) return false;
  Index agreed = last_possible_match(committed, term);
  if (agreed == committed) --agreed;  // there, this log has an entry of a lower term
  if (agreed == last_ || agreed < committed_) return false;
  truncate_from(agreed + 1);
  last_ = agreed;
  return true;
}

void Log::restore(std::shared_ptr<const Snapshot> snapshot) {
  persisted_ = std::min(persisted_, committed_);
  last_ = committed_ = snapshot->meta.index;
  runs_ = {{last_, snapshot->meta.term}};
  tail_.clear();
  changes_.clear();
  snapshot_ = std::move(snapshot);
}

void Log::commit_to(Index index) {
  INVARIANT(index <= last_, "the commit index stays within the log");
  committed_ = std::max(committed_, index);
}

void Log::applied_to(Index index) {
  while (!changes_.empty() && changes_.front().index <= index) changes_.pop_front();
}

std::vector<Entry> Log::begin_write() { return std::exchange(tail_, {}); }

void Log::end_write() {
  snapshot_.reset();
  persisted_ = last_;
}

}  // namespace kelbrant::raft::core
