#include "raft/raft_store.h"

#include "base/log.h"
#include "settings/startup.h"
#include "storage/budget.h"
#include "storage/database.h"

namespace kelbrant::raft {

using rivize::SyncMode;

SyncMode sync_mode_from_env() {
  if (storage::unsafe_no_fsync()) {
    storage::warn_if_no_fsync("raft", /*existing=*/false);
    return SyncMode::kNone;
  }
  if (settings::startup_text("raft.sync_mode") == "interval") {
    log_line(
        "raft store: KELBRANT_RAFT_SYNC_MODE=interval — per-commit fsync OFF (quorum durability; "
        "node-local tail may be lost on crash and is repaired on rejoin)");
    return SyncMode::kInterval;
  }
  return SyncMode::kFull;
}

rivize::Result<std::shared_ptr<RaftStore>> RaftStore::open(const std::string& dir,
                                                           FileSystem& files, SyncMode sync_mode) {
  const auto family = [&](storage::Tier tier) {
    rivize::ColumnFamilyConfig config;
    config.write_buffer_size = storage::MemoryBudget::global().write_buffer_for(tier);
    config.max_immutable_memtables = storage::max_immutable_memtables(tier);
    config.sync_mode = sync_mode;
    return config;
  };
  const rivize::ColumnFamilyConfig log = family(storage::Tier::kHot);
  const rivize::ColumnFamilyConfig meta = family(storage::Tier::kWarm);

  rivize::Options options = storage::unified_options(
      dir, sync_mode, log.write_buffer_size + meta.write_buffer_size, files);
  options.unified_sync_interval = log.sync_interval;
  rivize::DB db = TRY(storage::open_or_name(std::move(options)));
  const auto families =
      TRY(storage::resolve_column_families(db, {{"rr_log", log}, {"rr_meta", meta}}));

  const SyncMode log_mode = TRY(db.column_family_config("rr_log")).sync_mode;
  const SyncMode meta_mode = TRY(db.column_family_config("rr_meta")).sync_mode;
  log_line("raft store: effective sync modes rr_log={} rr_meta={} unified_wal={}",
           sync_mode_name(log_mode), sync_mode_name(meta_mode), sync_mode_name(sync_mode));
  return std::shared_ptr<RaftStore>(
      new RaftStore(std::move(db), *families[0], *families[1], sync_mode));
}

rivize::Result<> RaftStore::sync_now() {
  if (sync_mode_ != SyncMode::kInterval) return {};
  return db_.sync_wal();
}

}  // namespace kelbrant::raft
