#include "raft/dod_storage.h"

#include <algorithm>
#include <limits>

#include <fmt/core.h>

#include "storage/key.h"

namespace kelbrant::raft {
namespace {

using core::StorageError;
using Kind = StorageError::Kind;

constexpr Index kBeyondAll = std::numeric_limits<Index>::max();
constexpr size_t kSweepRows = 2048;

storage::Key rr_log_key(GroupId group, Index index) { return storage::Key::of(group, index); }

// Empty if the key is not that of an entry.
std::optional<Index> index_in(ByteView rr_log_key) {
  if (rr_log_key.size() != sizeof(GroupId) + sizeof(Index)) return std::nullopt;
  return load_be<Index>(rr_log_key.data() + sizeof(GroupId));
}

template <typename... Args>
auto refusal(fmt::format_string<Args...> format, Args&&... args) {
  return fail(StorageError(Kind::kOther, fmt::format(format, std::forward<Args>(args)...)));
}

// To the library, the errors of the engine and of the decoder are all of one kind.
template <typename T, typename E>
core::StorageResult<T> or_other(kelbrant::Result<T, E> result) {
  if (!result) return refusal("{}", result.error().message());
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return std::move(*result);
  }
}

template <typename T>
core::StorageResult<std::optional<T>> read(const RaftStore& store, rivize::ColumnFamily& family,
                                           ByteView key) {
  rivize::Txn txn = store.begin();
  const auto row = TRY(or_other(txn.find(family, key)));
  if (!row) return std::nullopt;
  return TRY(or_other(decode<T>(*row)));
}

}  // namespace

// One transaction on the group's rows.
class DodStorage::Write {
 public:
  explicit Write(const DodStorage& of) : store_(*of.store_), group_(of.group_) {}

  Result<> put(const LogRow& row) {
    return or_other(txn_.put(store_.log(), rr_log_key(group_, row.entry.index), encode(row)));
  }
  Result<> put(Record kind, const auto& value) {
    return or_other(txn_.put(store_.meta(), rr_meta_key(group_, kind), encode(value)));
  }
  Result<> remove_row(ByteView rr_log_key) {
    return or_other(txn_.remove(store_.log(), rr_log_key));
  }
  Result<> remove(Record kind) {
    return or_other(txn_.remove(store_.meta(), rr_meta_key(group_, kind)));
  }
  Result<> remove_entries(Index first, Index last) {
    for (Index index = first; index <= last; ++index) {
      TRY(or_other(txn_.remove(store_.log(), rr_log_key(group_, index))));
    }
    return {};
  }

  Result<> commit() { return or_other(txn_.commit()); }

  // For votes, configurations and snapshots, which the leader cannot restore as it does entries.
  Result<> commit_and_sync() {
    TRY(commit());
    return or_other(store_.sync_now());
  }

 private:
  RaftStore& store_;
  const GroupId group_;
  rivize::Txn txn_ = store_.begin();
};

auto DodStorage::open(std::shared_ptr<RaftStore> store, GroupId group)
    -> Result<std::unique_ptr<DodStorage>> {
  std::unique_ptr<DodStorage> storage(new DodStorage(std::move(store), group));
  TRY(storage->load());
  return storage;
}

auto DodStorage::load() -> Result<> {
  const auto record = [&]<typename T>(Record kind, T absent) -> Result<T> {
    return TRY(read<T>(*store_, store_->meta(), rr_meta_key(group_, kind))).value_or(absent);
  };
  const auto lost = TRY(
      read<core::HardState>(*store_, store_->meta(), rr_meta_key(kLostGroup, Record::kHardState)));
  hard_state_ = TRY(record(Record::kHardState, lost.value_or(core::HardState{})));
  conf_ = TRY(record(Record::kConfState, ConfState{}));
  const core::SnapshotMeta compacted = TRY(record(Record::kSnapshotMeta, core::SnapshotMeta{}));
  snapshot_ =
      TRY(read<core::Snapshot>(*store_, store_->meta(), rr_meta_key(group_, Record::kSnapshot)));
  cache_ = LogCache({compacted.index, compacted.term});
  log_start_ = log_end_ = 0;
  has_gap_ = false;

  rivize::Iterator row = rows(cache_.first_index(), kBeyondAll);
  row.seek_to_last();
  if (!row.valid()) return or_other(row.status());
  const std::optional<Index> last = index_in(row.key());
  if (!last) return refusal("malformed log key");
  if (const Result<> loaded = load_terms(*last); !loaded) {
    has_gap_ = loaded.error().kind() == Kind::kUnavailable;
    return has_gap_ ? Result<>() : loaded;
  }
  const LogRow first_row = TRY(stored_row(cache_.first_index()));
  log_start_ = first_row.log_size - first_row.entry.size();
  log_end_ = TRY(stored_row(*last)).log_size;
  return {};
}

// Terms only grow along the log, so the end of each is found by bisection.
auto DodStorage::load_terms(Index last) -> Result<> {
  while (cache_.last_index() < last) {
    Index within = cache_.last_index() + 1;
    const Term term = TRY(stored_row(within)).entry.term;
    for (Index beyond = last + 1; beyond - within > 1;) {
      const Index middle = within + (beyond - within) / 2;
      (TRY(stored_row(middle)).entry.term == term ? within : beyond) = middle;
    }
    cache_.extend_to({within, term});
  }
  return {};
}

auto DodStorage::stored_row(Index index) -> Result<LogRow> {
  auto row = TRY(read<LogRow>(*store_, store_->log(), rr_log_key(group_, index)));
  if (!row) return fail(StorageError(Kind::kUnavailable));
  return std::move(*row);
}

auto DodStorage::log_size_before(Index index) -> Result<uint64_t> {
  if (index == cache_.first_index()) return log_start_;
  if (index == cache_.last_index() + 1) return log_end_;
  return TRY(stored_row(index - 1)).log_size;
}

rivize::Iterator DodStorage::rows(Index low, Index high) const {
  return store_->begin().new_iterator_bounded(store_->log(),
                                              rivize::Bound::included(rr_log_key(group_, low)),
                                              rivize::Bound::excluded(rr_log_key(group_, high)));
}

auto DodStorage::initial_state() -> Result<core::InitialState> {
  return core::InitialState{hard_state_, conf_};
}

auto DodStorage::entries(Index low, Index high, uint64_t max_bytes) -> Result<std::vector<Entry>> {
  if (low < cache_.first_index()) return fail(StorageError(Kind::kCompacted));
  if (high > cache_.last_index() + 1) return fail(StorageError(Kind::kUnavailable));

  std::vector<Entry> found;
  uint64_t bytes = 0;
  std::optional<rivize::Iterator> row;
  for (Index index = low; index < high; ++index) {
    Entry entry;
    if (const Entry* cached = cache_.find(index)) {
      entry = *cached;
    } else {
      row ? row->next() : row.emplace(rows(low, high)).seek_to_first();
      if (!row->valid() || index_in(row->key()) != index) {
        TRY(or_other(row->status()));
        return fail(StorageError(Kind::kCompacted));  // a gap: whoever needs it takes an image
      }
      entry = TRY(or_other(decode<Entry>(row->value())));
    }
    bytes += entry.size();
    if (bytes > max_bytes && !found.empty()) break;
    found.push_back(std::move(entry));
  }
  return found;
}

auto DodStorage::term(Index index) -> Result<Term> {
  if (index < cache_.first_index() - 1) return fail(StorageError(Kind::kCompacted));
  if (index > cache_.last_index()) return fail(StorageError(Kind::kUnavailable));
  return cache_.term(index);
}

auto DodStorage::snapshot(Index request_index) -> Result<core::Snapshot> {
  if (snapshot_ && snapshot_->meta.index >= request_index) return *snapshot_;
  request_snapshot();
  return fail(StorageError(Kind::kTemporarilyUnavailable));
}

auto DodStorage::append_and_hardstate(std::span<const Entry> entries, const core::HardState& state)
    -> Result<> {
  Write write(*this);
  uint64_t log_end = log_end_;
  if (!entries.empty()) {
    const Index from = entries.front().index;
    if (from < cache_.first_index()) {
      return refusal("append overwrites compacted log: compacted up to {}, append starts at {}",
                     cache_.first_index() - 1, from);
    }
    if (from > cache_.last_index() + 1) {
      return refusal("append leaves a gap: last index {}, append starts at {}", cache_.last_index(),
                     from);
    }
    log_end = TRY(log_size_before(from));
    for (const Entry& entry : entries) {
      log_end += entry.size();
      TRY(write.put({entry, log_end}));
    }
    TRY(write.remove_entries(entries.back().index + 1, cache_.last_index()));
  }
  TRY(write.put(Record::kHardState, state));
  const bool promises = state.term != hard_state_.term || state.vote != hard_state_.vote;
  // If a crash restored replaced entries, those below the applied marker would count as committed.
  const bool replaces = !entries.empty() && entries.front().index <= cache_.last_index();
  TRY(promises || replaces ? write.commit_and_sync() : write.commit());

  if (!entries.empty()) cache_.append(entries);
  log_end_ = log_end;
  hard_state_ = state;
  return {};
}

core::HardState DodStorage::committed_to(Index index) const {
  core::HardState state = hard_state_;
  state.commit = std::max(state.commit, index);
  return state;
}

auto DodStorage::set_conf_state(const ConfState& conf) -> Result<> {
  const core::HardState state = committed_to(conf.index);
  Write write(*this);
  TRY(write.put(Record::kConfState, conf));
  TRY(write.put(Record::kHardState, state));
  TRY(write.commit_and_sync());

  conf_ = conf;
  hard_state_ = state;
  return {};
}

auto DodStorage::take_snapshot(const core::Snapshot& snapshot) -> Result<> {
  const Index index = snapshot.meta.index;
  if (index + 1 < cache_.first_index()) return fail(StorageError(Kind::kSnapshotOutOfDate));
  if (index > cache_.last_index()) {
    return refusal("take_snapshot ahead of the log: snapshot index {}, last index {}", index,
                   cache_.last_index());
  }
  const uint64_t log_start = TRY(log_size_before(index + 1));
  const core::HardState state = committed_to(index);
  Write write(*this);
  TRY(write.put(Record::kSnapshotMeta, snapshot.meta));
  TRY(write.put(Record::kSnapshot, snapshot));
  TRY(write.put(Record::kHardState, state));
  TRY(write.commit_and_sync());

  cache_.compact(index);
  log_start_ = log_start;
  snapshot_ = snapshot;
  hard_state_ = state;
  return {};
}

auto DodStorage::apply_snapshot(const core::Snapshot& snapshot, Term doubt) -> Result<> {
  const core::SnapshotMeta& meta = snapshot.meta;
  if (meta.index < cache_.first_index()) return fail(StorageError(Kind::kSnapshotOutOfDate));
  core::HardState state = hard_state_;
  state.term = std::max(state.term, meta.term);
  state.commit = meta.index;
  state.doubt = std::max(state.doubt, doubt);
  Write write(*this);
  TRY(write.remove_entries(meta.index + 1, cache_.last_index()));
  TRY(write.put(Record::kHardState, state));
  TRY(write.put(Record::kConfState, meta.conf));
  TRY(write.put(Record::kSnapshotMeta, meta));
  TRY(write.put(Record::kSnapshot, snapshot));
  TRY(write.commit_and_sync());

  cache_ = LogCache({meta.index, meta.term});
  log_start_ = log_end_ = 0;
  snapshot_ = snapshot;
  conf_ = meta.conf;
  hard_state_ = state;
  return {};
}

auto DodStorage::last_before_gap(Index first) const -> Result<Index> {
  rivize::Iterator row = rows(first, kBeyondAll);
  for (row.seek_to_first(); row.valid() && index_in(row.key()) == first; row.next()) ++first;
  TRY(or_other(row.status()));
  return first - 1;
}

auto DodStorage::continues(LogId last_applied) const -> Result<bool> {
  const auto [index, term] = last_applied;
  if (has_gap_ || hard_state_.commit > cache_.last_index()) return false;
  if (index + 1 < cache_.first_index() || index > cache_.last_index()) return false;
  if (cache_.term(index) != term) return false;
  return TRY(last_before_gap(std::max(index, cache_.first_index()))) == cache_.last_index();
}

auto DodStorage::start_anew(LogId last_applied) -> Result<> {
  const auto [index, term] = last_applied;
  const Index first = cache_.first_index();
  Term found = index + 1 == first ? cache_.term(index) : 0;
  if (index >= first) {
    const auto entry = TRY(read<Entry>(*store_, store_->log(), rr_log_key(group_, index)));
    if (entry) found = entry->term;
  }
  const Index last = found == term ? TRY(last_before_gap(index + 1)) : index;

  core::HardState state = hard_state_;
  state.term = std::max(state.term, term);
  state.commit = index;
  Write write(*this);
  rivize::Iterator row = rows(last + 1, kBeyondAll);
  for (row.seek_to_first(); row.valid(); row.next()) TRY(write.remove_row(row.key()));
  TRY(or_other(row.status()));
  TRY(write.put(Record::kHardState, after_loss(state)));
  TRY(write.put(Record::kSnapshotMeta, core::SnapshotMeta{conf_, index, term}));
  TRY(write.remove(Record::kSnapshot));
  TRY(write.commit_and_sync());
  return load();
}

auto DodStorage::sweep() -> Result<> {
  const Index first = cache_.first_index();
  if (swept_ + 1 >= first) return {};

  // A received snapshot leaves a gap in the indexes, which may be of any size.
  rivize::Iterator row = rows(swept_ + 1, first);
  row.seek_to_first();
  TRY(or_other(row.status()));
  const Index from = row.valid() ? index_in(row.key()).value_or(swept_ + 1) : first;
  const Index to = std::min(from + kSweepRows, first) - 1;
  if (from <= to) {
    Write write(*this);
    TRY(write.remove_entries(from, to));
    TRY(write.commit());
  }
  swept_ = to;
  return {};
}

}  // namespace kelbrant::raft
