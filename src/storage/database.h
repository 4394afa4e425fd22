// What all databases of a node have in common, be they shard stores, logs or the replication log:
// their options, how they find their column families, and the switch that turns syncing off.

#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file.h"
#include "rivize/db.h"
#include "settings/catalog.h"
#include "storage/budget.h"

namespace kelbrant::storage {

// How often logs are synced. A power cut can lose the commits of the last interval.
inline constexpr std::chrono::milliseconds kSyncInterval(
    settings::constant("storage.data_sync_interval_ms"));

// One log for all families, so that a commit is kept or lost whole. Failed merges are logged on
// standard error, and so are damaged files.
rivize::Options database_options(std::string path, rivize::SyncMode sync_mode,
                                 uint64_t write_buffer_size, FileSystem& file_system);

// Opens a database. The engine's errors seldom name the directory, so after a failure it is logged
// on standard error.
rivize::Result<rivize::DB> open_or_name(const rivize::Options& options);

// Whether the disk does not give back all that a database has stored. What is not affected can be
// read and written as before; but the database is to be made anew, and its directory says so to the
// next start.
bool is_damaged(const std::string& dir, FileSystem& file_system = FileSystem::real());

// The settings of a new family of the tier.
rivize::ColumnFamilyConfig family_config(const MemoryBudget& budget, Tier tier,
                                         rivize::SyncMode sync_mode);

// The families in the order given. The missing ones are created, all or none; the others keep the
// settings they have.
rivize::Result<std::vector<rivize::ColumnFamily*>> resolve_column_families(
    rivize::DB& db, std::vector<rivize::ColumnFamilyDef> families);

// Whether KELBRANT_UNSAFE_NO_FSYNC is "1", "true" or "yes".
bool unsafe_no_fsync();

// Warns on standard error if the switch is on. `existing` adds that it has no effect on this store.
void warn_if_no_fsync(std::string_view store_name, bool existing,
                      bool no_fsync = unsafe_no_fsync());

}  // namespace kelbrant::storage
