#include "storage/database.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include <sys/resource.h>

#include "base/files/disk_health.h"
#include "base/log.h"
#include "settings/startup.h"

namespace kelbrant::storage {
namespace {

constexpr settings::Switch kNoFsync = "storage.unsafe_no_fsync";

// Logs why merges fail, as no caller hears of these background failures. A merge is tried again and
// again, so each cause is logged once.
class FailedMergeLog {
 public:
  explicit FailedMergeLog(std::string store) : store_(std::move(store)) {}

  void operator()(const rivize::Error& error) {
    if (!seen_.insert(error.message()).second) return;
    log_line("store {}: compaction failed, will be tried again: {}", store_, error.message());
  }

 private:
  std::string store_;
  std::set<std::string> seen_;
};

std::string damage_mark(const std::string& dir) { return dir + "/DAMAGED"; }

void mark_damaged(FileSystem& files, const std::string& dir, const std::string& why) {
  const auto mark = files.open(damage_mark(dir), OpenMode::kCreate);
  if (mark && (*mark)->write_at(0, why + '\n') && (*mark)->sync()) (void)files.sync_dir(dir);
}

// The port leaves half of the process's descriptors to all stores together. One that cannot open a
// file for a flush stops for good.
uint64_t open_files_of_a_store() {
  rlimit limit{};
  if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return 16;
  return std::clamp<uint64_t>(limit.rlim_cur / 32, 16, 256);
}

}  // namespace

rivize::Options database_options(std::string path, rivize::SyncMode sync_mode,
                                 uint64_t write_buffer_size, FileSystem& file_system) {
  FailedMergeLog on_failed_merge(path);
  const auto on_damaged_file = [path, &file_system](const std::string& file,
                                                    const rivize::Error& error) {
    count_damaged_file();
    log_line("{} is damaged: {}", file, error.message());
    mark_damaged(file_system, path, file);
  };
  return {
      .path = std::move(path),
      .unified_memtable = true,
      .migrate_to_unified = true,
      .unified_sync_mode = sync_mode,
      .unified_sync_interval = kSyncInterval,
      .unified_write_buffer = write_buffer_size,
      .max_unified_immutables = kMaxSharedImmutables,
      .file_cache_capacity = open_files_of_a_store(),
      .on_failed_merge = std::move(on_failed_merge),
      .on_damaged_file = on_damaged_file,
      .file_system = &file_system,
  };
}

rivize::Result<rivize::DB> open_or_name(const rivize::Options& options) {
  auto db = rivize::DB::open(options);
  if (db) return db;
  log_line("store {} cannot be opened", options.path);
  // One that has lost its MANIFEST is damaged, too; but one of another version is sound.
  const bool lost = db.error().kind() == rivize::Error::Kind::kInvalidDb &&
                    !options.file_system->stat(options.path + "/MANIFEST");
  if (lost || db.error().kind() == rivize::Error::Kind::kCorruption) {
    mark_damaged(*options.file_system, options.path, db.error().message());
  }
  return db;
}

bool is_damaged(const std::string& dir, FileSystem& file_system) {
  return file_system.stat(damage_mark(dir)).has_value();
}

rivize::ColumnFamilyConfig family_config(const MemoryBudget& budget, Tier tier,
                                         rivize::SyncMode sync_mode) {
  return {
      .write_buffer_size = budget.write_buffer_for(tier),
      .max_immutable_memtables = max_immutable_memtables(tier),
      .sync_mode = sync_mode,
      .sync_interval = kSyncInterval,
  };
}

rivize::Result<std::vector<rivize::ColumnFamily*>> resolve_column_families(
    rivize::DB& db, std::vector<rivize::ColumnFamilyDef> families) {
  std::vector<rivize::ColumnFamily*> handles;
  std::vector<rivize::ColumnFamilyDef> missing;
  for (rivize::ColumnFamilyDef& family : families) {
    handles.push_back(db.get_column_family(family.name));
    if (!handles.back()) missing.push_back(std::move(family));
  }
  if (missing.empty()) return handles;

  const auto created = TRY(db.create_column_families(std::move(missing)));
  auto next = created.begin();
  for (rivize::ColumnFamily*& handle : handles) {
    if (!handle) handle = *next++;
  }
  return handles;
}

bool unsafe_no_fsync() { return settings::startup_switch(kNoFsync); }

void warn_if_no_fsync(std::string_view store_name, bool existing, bool no_fsync) {
  if (!no_fsync) return;
  log_line(
      "*** {}=1 — fsync DISABLED for the {} store. A crash or power loss can lose ACKNOWLEDGED "
      "data. Benchmarking only. ***",
      kNoFsync->env_var, store_name);
  if (!existing) return;
  log_line(
      "    NOTE: the data store's per-CF sync mode is persisted by veskdb at CREATE, so an "
      "EXISTING data dir keeps the mode it was created with — this flag changes nothing for it. "
      "Use a fresh data dir for the flag to take effect.");
}

}  // namespace kelbrant::storage
