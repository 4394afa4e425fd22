// One group's log, hard state, configuration and snapshot in the node's `RaftStore`. It answers the
// library's queries and does the writes that the library asks for. Each write is one transaction,
// and one that fails changes nothing. docs/groups.md shows the rows.
//
// A group has one such view, used by one thread at a time.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "raft/codec.h"
#include "raft/core/storage.h"
#include "raft/log_cache.h"
#include "raft/raft_store.h"
#include "raft/types.h"

namespace kelbrant::raft {

class DodStorage final : public core::Storage {
 public:
  template <typename T = void>
  using Result = core::StorageResult<T>;

  // Reads a few rows for each term in the log, however long the log is.
  static Result<std::unique_ptr<DodStorage>> open(std::shared_ptr<RaftStore> store, GroupId group);

  Result<core::InitialState> initial_state() override;
  Result<std::vector<Entry>> entries(Index low, Index high, uint64_t max_bytes) override;
  Result<Term> term(Index index) override;
  Result<Index> first_index() override { return cache_.first_index(); }
  Result<Index> last_index() override { return cache_.last_index(); }
  Result<core::Snapshot> snapshot(Index request_index) override;

  const core::HardState& hard_state() const { return hard_state_; }
  const ConfState& conf_state() const { return conf_; }
  const std::optional<core::Snapshot>& stored_snapshot() const { return snapshot_; }

  // The total size of the entries after the snapshot.
  uint64_t log_bytes() const { return log_end_ - log_start_; }

  // Whether the log has this entry and, without a gap, all that it had behind it.
  Result<bool> continues(LogId last_applied) const;

  // Notes that another member needs a new snapshot, as `snapshot` does when it has none to give.
  void request_snapshot() { snapshot_requested_ = true; }
  bool take_snapshot_request() { return std::exchange(snapshot_requested_, false); }

  // The entries, which may be none, replace all from their first index on.
  Result<> append_and_hardstate(std::span<const Entry> entries, const core::HardState& state);

  // The writes below also raise the stored commit index to the entry that they rest on.

  Result<> set_conf_state(const ConfState& conf);

  // Records a snapshot made here, and drops the entries that it stands for.
  Result<> take_snapshot(const core::Snapshot& snapshot);

  // Puts a received snapshot in place of the whole log and the configuration.
  Result<> apply_snapshot(const core::Snapshot& snapshot, Term doubt = 0);

  // Puts a state in place of a log that does not continue it, and the member in doubt. Of the log
  // remains what follows the state. There is no image of it until one is made.
  Result<> start_anew(LogId last_applied);

  // Deletes rows of compacted entries, which readers no longer see. Each call deletes only some of
  // them, so that no write takes long.
  Result<> sweep();

 private:
  class Write;

  DodStorage(std::shared_ptr<RaftStore> store, GroupId group)
      : store_(std::move(store)), group_(group) {}

  Result<> load();
  Result<> load_terms(Index last);
  Result<LogRow> stored_row(Index index);
  Result<Index> last_before_gap(Index first) const;
  Result<uint64_t> log_size_before(Index index);
  core::HardState committed_to(Index index) const;
  rivize::Iterator rows(Index low, Index high) const;

  const std::shared_ptr<RaftStore> store_;
  const GroupId group_;

  // As stored.
  core::HardState hard_state_;
  ConfState conf_;
  std::optional<core::Snapshot> snapshot_;  // if there is one, the log begins right behind it
  LogCache cache_;

  // `LogRow::log_size` before the first entry and at the last.
  uint64_t log_start_ = 0;
  uint64_t log_end_ = 0;

  bool has_gap_ = false;  // rows are missing, and the log is of no use until it is started anew
  Index swept_ = 0;       // no row at or below it is left
  bool snapshot_requested_ = false;
};

}  // namespace kelbrant::raft
