// rivize: an embedded, ordered, transactional key-value store. A database is one directory that
// holds any number of named column families; all reads and writes go through a `Txn`.
//
// A commit that returned survives the death of the process, and a power cut as far as its
// `SyncMode` says. A failure that puts this in doubt, such as a failed fsync, poisons the database:
// reads go on, and every commit is refused until the database is opened again.
//
// A `DB` may be used from any number of threads.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rivize/config.h"
#include "rivize/error.h"
#include "rivize/options.h"
#include "rivize/txn.h"

namespace kelbrant::rivize {

struct DbInner;
class ReadNotes;

struct ColumnFamilyDef {
  std::string name;
  ColumnFamilyConfig config;
};

struct DbStats {
  uint64_t column_families = 0;
  uint64_t tables = 0;
  uint64_t bytes = 0;  // of all table files
  uint64_t block_cache_hits = 0;
  uint64_t block_cache_misses = 0;
  // The error of the last merge that failed; empty if none has failed since the open.
  std::string last_failure;
};

class DB {
 public:
  // While a `Deferral` lives, its thread's commits may return before they are in the write-ahead
  // log, so that many share one system call. They are visible at once, but a crash of the process
  // can lose them, the newest first, until `write_deferred` or an ordinary commit has returned. For
  // a caller that can repeat them. No effect in `Full` mode or the per-family layout.
  class Deferral {
   public:
    explicit Deferral(const DB& db);
    ~Deferral();
    Deferral(const Deferral&) = delete;
    Deferral& operator=(const Deferral&) = delete;
  };

  // Notes what its thread reads from the database, in whatever transactions, until `stop`. So who
  // has read without a lock can tell, once he has it, whether all of that is still as it was.
  class ReadLog {
   public:
    explicit ReadLog(const DB& db);
    ~ReadLog();
    ReadLog(const ReadLog&) = delete;
    ReadLog& operator=(const ReadLog&) = delete;

    void stop();

    // Whether nobody has written since what was read. Also false if that is unknown: only memtables
    // tell in which order writes came.
    [[nodiscard]] bool still_holds();

   private:
    const std::shared_ptr<DbInner> db_;
    const std::unique_ptr<ReadNotes> notes_;
  };

  // Locks the directory and recovers whatever the last process left there.
  static Result<DB> open(const Options& options);

  DB(DB&&) noexcept;
  DB& operator=(DB&&) noexcept;
  ~DB();  // closes

  // Whether the write-ahead log that was found at the open may have lost commits that had returned:
  // it has a hole, or bytes behind its last sound frame, as also a crash in the middle of a commit
  // leaves them. This stays so for later opens until the memtables are flushed. Only known in the
  // unified layout.
  bool may_lack_commits() const;

  // Creates all of the families, durably, or none. They are returned in the order given.
  Result<std::vector<ColumnFamily*>> create_column_families(std::vector<ColumnFamilyDef> families);

  // Null when there is none of that name.
  ColumnFamily* get_column_family(std::string_view name) const;
  Result<ColumnFamilyConfig> column_family_config(std::string_view name) const;

  Txn begin() const { return begin_with_isolation(IsolationLevel::kSnapshot); }
  Txn begin_with_isolation(IsolationLevel isolation) const;

  // Brings all deferred commits into the log. After a failure they stay visible and deferred.
  Result<> write_deferred();

  // Makes every commit that has returned durable, whatever the sync mode.
  Result<> sync_wal();

  DbStats stats() const;
  uint64_t wal_sync_count() const;

  // Flushes the memtables, then waits until all merges that are due are done and obsolete files are
  // deleted. Fails if a merge failed. It gives tests and measurements a known state; durability
  // does not depend on it.
  Result<> settle();

  // Flushes the memtables, stops the background work and releases the directory. Memtables that
  // cannot be flushed stay in the logs for the next open; deferred commits that cannot be written
  // either are lost. A second call does nothing.
  void close();

 private:
  struct References;
  explicit DB(std::shared_ptr<DbInner> inner);

  std::shared_ptr<DbInner> inner_;
  std::unique_ptr<References> references_;
};

}  // namespace kelbrant::rivize
