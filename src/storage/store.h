// One shard's data: a database with the families of `families.h`, whose rows have the keys of
// `keys.h`. The meta group keeps its state in such a store too, as shard 0.
//
//   rivize::Txn txn = store.begin();
//   auto node = TRY(txn.find(store[Cf::kGNode], keys::node_key(shard, uuid)));
//
// A commit is kept or lost whole, however many families it touches. Once it has returned it
// survives the death of the process; a power cut takes at most those of the last `kSyncInterval`.
//
// Any number of threads share a store. It closes when its last holder lets go.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/files/file.h"
#include "rivize/db.h"
#include "storage/budget.h"
#include "storage/checked_walks.h"
#include "storage/database.h"
#include "storage/families.h"
#include "storage/schema_registry.h"

namespace kelbrant::storage {

// The format of all keys and values. Each store has this number in a row, and one with another is
// refused without a change to its rows. Whoever stores what older programs would misread raises it
// (docs/contributing.md). Those below 6 were never released.
inline constexpr uint32_t kRowFormat = 6;

struct StoreOptions {
  MemoryBudget budget = MemoryBudget::global();
  // How many stores share the budget, the meta store included.
  uint32_t stores_on_node = 2;
  uint64_t block_cache_bytes = 64 << 20;

  // Never sync the log, if the directory is new. For benchmarks.
  bool no_fsync = unsafe_no_fsync();

  // In place of every budgeted write buffer, so that a test flushes and merges after a few rows.
  std::optional<uint64_t> write_buffer_bytes;

  uint64_t most_kept_for_readers = rivize::Options().most_kept_for_readers;

  // Outlives the store and its transactions.
  FileSystem* file_system = &FileSystem::real();
};

class Store {
 public:
  // Creates what is missing, and recovers whatever the last process left behind.
  static rivize::Result<std::shared_ptr<Store>> open(const std::string& dir,
                                                     const StoreOptions& options = {});

  // By default the transaction sees the store as it is now, and its commit fails if another one
  // has written any of the same keys since.
  rivize::Txn begin(rivize::IsolationLevel isolation = rivize::IsolationLevel::kSnapshot) const {
    return db_.begin_with_isolation(isolation);
  }

  rivize::ColumnFamily& operator[](Cf id) const { return *families_[std::to_underlying(id)]; }

  // For a state machine, which can repeat lost commits from its Raft log.
  rivize::DB::Deferral defer_commits() const { return rivize::DB::Deferral(db_); }
  rivize::Result<> write_deferred() { return db_.write_deferred(); }

  // Notes what this thread reads from the store, to tell later whether it still holds.
  rivize::DB::ReadLog log_reads() const { return rivize::DB::ReadLog(db_); }

  // Makes all commits durable, before something is dropped that could repeat them.
  rivize::Result<> sync() { return db_.sync_wal(); }

  // Whether the store has turned out to be damaged since it was opened.
  bool has_new_damage() const { return !was_damaged_ && is_damaged(dir_, files_); }

  // How many snapshots have replaced a shard's rows since the store was opened. Caches and indexes
  // in memory that are derived from rows must be rebuilt when it has changed.
  uint64_t installs() const { return installs_; }
  void count_install() const { ++installs_; }

  // Of labels and edge types. Readers have them from their `ShardView`.
  SchemaRegistry& names() const { return names_; }

  CheckedWalks& checked_walks() const { return checked_walks_; }

  const std::string& dir() const { return dir_; }

  // This shard's part of the memory budget that all shards of the node share.
  uint64_t memory_share() const { return memory_share_; }

  rivize::DbStats db_stats() const { return db_.stats(); }
  uint64_t wal_sync_count() const { return db_.wal_sync_count(); }

  // Moves all rows into tables and waits for the merges: a known state for tests and measurements.
  rivize::Result<> settle() { return db_.settle(); }

 private:
  Store(std::string dir, FileSystem& files, bool was_damaged, rivize::DB db,
        std::vector<rivize::ColumnFamily*> families, uint64_t memory_share)
      : dir_(std::move(dir)),
        files_(files),
        was_damaged_(was_damaged),
        db_(std::move(db)),
        families_(std::move(families)),
        memory_share_(memory_share) {}

  const std::string dir_;
  FileSystem& files_;
  const bool was_damaged_;
  rivize::DB db_;
  const std::vector<rivize::ColumnFamily*> families_;
  const uint64_t memory_share_;
  mutable std::atomic<uint64_t> installs_ = 0;
  mutable SchemaRegistry names_;
  mutable CheckedWalks checked_walks_{memory_share_ / 256};
};

}  // namespace kelbrant::storage
