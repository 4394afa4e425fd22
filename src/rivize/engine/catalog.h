// The families of a database and their tables, kept in step with the MANIFEST: every change is
// saved first and shown to readers second, one at a time. A save that fails changes nothing in
// memory and poisons the database. May be used from any thread.

#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/threads/mutex.h"
#include "rivize/engine/column_family.h"
#include "rivize/engine/snapshots.h"
#include "rivize/engine/view.h"
#include "rivize/error.h"
#include "rivize/levels/levels.h"
#include "rivize/log/poison.h"
#include "rivize/options.h"
#include "rivize/table/manifest.h"
#include "rivize/table/table_store.h"

namespace kelbrant::rivize {

struct FamilyEdit {
  ColumnFamily* family;
  LevelEdit tables;
  const Memtable* flushed = nullptr;  // leaves the view as the tables enter it
};

inline WalLayout requested_layout(const Options& options) {
  return options.unified_memtable ? WalLayout::kUnified : WalLayout::kPerColumnFamily;
}

class Catalog {
 public:
  Catalog(const Options& options, TableStore& store, Poison& poison, CurrentView& view,
          Snapshots& snapshots);

  // While opening: goes on from the MANIFEST, and enters its families in the order of their slots.
  // What it says of the logs it says until `end_adoption`, so an open that fails begins again.
  void resume(const Manifest& manifest) EXCLUDES(manifest_mutex_);
  void restore(std::unique_ptr<ColumnFamily> family, const CfManifest& record);
  Result<> end_adoption(uint64_t flushed_seq) EXCLUDES(manifest_mutex_);

  // New families, in the next slots: all of them or none.
  Result<> add(std::vector<std::unique_ptr<ColumnFamily>> families) EXCLUDES(manifest_mutex_);

  // All edits reach the MANIFEST, and then the view, in one step. After a flush, `flushed_seq` is
  // the last sequence in its logs.
  Result<> install(std::span<const FamilyEdit> edits, uint64_t flushed_seq = 0)
      EXCLUDES(manifest_mutex_);

  // Null if there is none.
  ColumnFamily* find(std::string_view name) const EXCLUDES(names_mutex_);
  std::vector<ColumnFamily*> families() const EXCLUDES(names_mutex_);

  std::shared_ptr<const Levels> levels_of(const ColumnFamily& family) const;
  uint64_t next_table_id() { return next_table_id_++; }

  // The transaction that should end, by its sequence, as too much is kept for readers, and most of
  // that for this one. 0 if there is room for all.
  uint64_t overdue_reader() const { return overdue_reader_; }

 private:
  Manifest manifest_of(const View& view) const REQUIRES(manifest_mutex_);
  uint64_t find_overdue_reader(const View& view) const;
  Result<> write(const Manifest& manifest) REQUIRES(manifest_mutex_);
  void enter(std::unique_ptr<ColumnFamily> family, const CfManifest& record)
      REQUIRES(manifest_mutex_);

  const Options& options_;
  TableStore& store_;
  Poison& poison_;
  CurrentView& view_;
  Snapshots& snapshots_;
  std::atomic<uint64_t> next_table_id_ = 1;
  std::atomic<uint64_t> overdue_reader_ = 0;

  // Held across a save. Levels change only under it.
  Mutex manifest_mutex_ ACQUIRED_BEFORE(names_mutex_);
  std::vector<std::unique_ptr<ColumnFamily>> families_ GUARDED_BY(manifest_mutex_);  // by slot
  uint64_t flushed_seq_ GUARDED_BY(manifest_mutex_) = 0;
  WalLayout wal_layout_ GUARDED_BY(manifest_mutex_);
  bool tells_what_is_flushed_ GUARDED_BY(manifest_mutex_) = true;

  mutable SharedMutex names_mutex_;
  std::map<std::string, ColumnFamily*, std::less<>> by_name_ GUARDED_BY(names_mutex_);
};

}  // namespace kelbrant::rivize
