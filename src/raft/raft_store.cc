#include "raft/raft_store.h"

#include <algorithm>

#include "base/clock.h"
#include "base/log.h"
#include "base/text/text.h"
#include "raft/codec.h"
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
  const std::string mode = settings::startup_text("raft.sync_mode");
  if (mode == "interval") {
    log_line(
        "raft store: KELBRANT_RAFT_SYNC_MODE=interval — per-commit fsync OFF (quorum durability; "
        "node-local tail may be lost on crash and is repaired on rejoin)");
    return SyncMode::kInterval;
  }
  if (mode != "full") {
    log_line(
        "raft store: unknown KELBRANT_RAFT_SYNC_MODE={} — using 'full' (expected 'full' or "
        "'interval')",
        quoted_text(mode));
  }
  return SyncMode::kFull;
}

core::HardState after_loss(const core::HardState& found) {
  constexpr int64_t kMostLost = 1000;  // elections, should the clock be wrong
  const int64_t found_term = found.term;
  return core::after_loss(found, std::max(found_term + kMostLost, Clock::system().now_ms()));
}

rivize::Result<std::shared_ptr<RaftStore>> RaftStore::open(const std::string& dir,
                                                           FileSystem& files, SyncMode sync_mode,
                                                           bool has_promised) {
  const auto family = [&](storage::Tier tier) {
    auto config = storage::family_config(storage::MemoryBudget::global(), tier, sync_mode);
    config.sync_interval = rivize::ColumnFamilyConfig().sync_interval;  // nothing can repeat it
    return config;
  };
  const rivize::ColumnFamilyConfig log = family(storage::Tier::kHot);
  const rivize::ColumnFamilyConfig meta = family(storage::Tier::kWarm);

  rivize::Options options = storage::database_options(
      dir, sync_mode, log.write_buffer_size + meta.write_buffer_size, files);
  options.unified_sync_interval = log.sync_interval;
  options.accept_gaps = true;  // others may have what is missing
  rivize::DB db = TRY(storage::open_or_name(options));
  const auto families =
      TRY(storage::resolve_column_families(db, {{"rr_log", log}, {"rr_meta", meta}}));

  const SyncMode log_mode = TRY(db.column_family_config("rr_log")).sync_mode;
  const SyncMode meta_mode = TRY(db.column_family_config("rr_meta")).sync_mode;
  log_line("raft store: effective sync modes rr_log={} rr_meta={} unified_wal={}",
           sync_mode_name(log_mode), sync_mode_name(meta_mode), sync_mode_name(sync_mode));
  std::shared_ptr<RaftStore> store(
      new RaftStore(std::move(db), *families[0], *families[1], sync_mode));
  // One without rows was lost. An earlier start may have made its files anew, and ended before
  // this.
  if (!store->db_.may_lack_commits() && !(has_promised && TRY(store->is_empty()))) return store;
  log_line(
      "raft store: entries and votes may be missing from {}: it was lost, the end of its log is "
      "damaged, or a write was interrupted",
      dir);
  if (has_promised) TRY(store->doubt_all_groups());
  TRY(store->db_.settle());  // or the next start would find the damage again
  return store;
}

rivize::Result<bool> RaftStore::is_empty() const {
  rivize::Txn txn = begin();
  rivize::Iterator row = txn.new_iterator(meta_);
  row.seek_to_first();
  TRY(row.status());
  return !row.valid();
}

rivize::Result<> RaftStore::doubt_all_groups() {
  rivize::Txn txn = begin();
  rivize::Iterator row = txn.new_iterator(meta_);
  for (row.seek_to_first(); row.valid(); row.next()) {
    if (static_cast<Record>(row.key().back()) != Record::kHardState) continue;
    const auto found = decode<core::HardState>(row.value());
    if (!found) return fail(rivize::Error(rivize::Error::Kind::kCorruption, found.error().text));
    TRY(txn.put(meta_, row.key(), encode(after_loss(*found))));
  }
  TRY(row.status());
  TRY(txn.put(meta_, rr_meta_key(kLostGroup, Record::kHardState), encode(after_loss({}))));
  TRY(txn.commit());
  return sync_now();
}

rivize::Result<> RaftStore::sync_now() {
  if (sync_mode_ != SyncMode::kInterval) return {};
  return db_.sync_wal();
}

}  // namespace kelbrant::raft
