// The database in which a node keeps the logs and the Raft state of all its groups. They share its
// write-ahead log, and so its syncs, but never a key. `DodStorage` is one group's view of it.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "base/files/file.h"
#include "raft/types.h"
#include "rivize/db.h"
#include "storage/key.h"

namespace kelbrant::raft {

// `Full`, unless KELBRANT_UNSAFE_NO_FSYNC is on or KELBRANT_RAFT_SYNC_MODE is "interval". Any other
// choice than the default is announced on standard error.
rivize::SyncMode sync_mode_from_env();

// What a member goes on with that may have lost the end of what it had stored. No group has had a
// term as high as the time in milliseconds, as elections take longer.
core::HardState after_loss(const core::HardState& found);

// What `rr_meta` has of each group.
enum class Record : uint8_t {
  kHardState = 0,
  kConfState = 1,
  kSnapshotMeta = 2,
  kSnapshot = 3,
};
inline storage::Key rr_meta_key(GroupId group, Record kind) {
  return storage::Key::of(group, kind);
}

// Its hard state is that of all groups that have none themselves, as they may have lost it.
inline constexpr GroupId kLostGroup = ~GroupId{0};

class RaftStore {
 public:
  // The file system outlives the store. `has_promised`: others may count on what groups had stored
  // here. If any of that may be missing, all are in doubt from then on.
  static rivize::Result<std::shared_ptr<RaftStore>> open(
      const std::string& dir, FileSystem& files = FileSystem::real(),
      rivize::SyncMode sync_mode = sync_mode_from_env(), bool has_promised = false);

  // A group has one writer, so there are no conflicts to look for.
  rivize::Txn begin() const {
    return db_.begin_with_isolation(rivize::IsolationLevel::kReadCommitted);
  }

  rivize::ColumnFamily& log() const { return log_; }
  rivize::ColumnFamily& meta() const { return meta_; }

  // In `Interval` mode, makes all commits so far durable now. Used for what only this node has.
  rivize::Result<> sync_now();

  uint64_t wal_sync_count() const { return db_.wal_sync_count(); }

 private:
  RaftStore(rivize::DB db, rivize::ColumnFamily& log, rivize::ColumnFamily& meta,
            rivize::SyncMode sync_mode)
      : db_(std::move(db)), log_(log), meta_(meta), sync_mode_(sync_mode) {}

  rivize::Result<bool> is_empty() const;
  rivize::Result<> doubt_all_groups();

  rivize::DB db_;
  rivize::ColumnFamily& log_;
  rivize::ColumnFamily& meta_;
  const rivize::SyncMode sync_mode_;
};

}  // namespace kelbrant::raft
