#include "rivize/engine/recovery.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <utility>
#include <variant>

#include <fmt/core.h>

#include "base/text/text.h"
#include "rivize/levels/part_mover.h"
#include "rivize/table/manifest.h"

namespace kelbrant::rivize {
namespace {

// Higher sequences are refused: counting on from them could wrap around and hide every row.
constexpr uint64_t kHighestSeq = kMaxSeq / 2;

constexpr size_t kMostLogs = 16;

std::unexpected<Error> invalid(std::string text) {
  return fail(Error(Error::Kind::kInvalidArgs, std::move(text)));
}

Result<std::unique_ptr<File>> lock_directory(const Options& options) {
  TRY(options.file_system->create_dirs(options.path));
  auto file = TRY(options.file_system->open(options.path + "/LOCK", OpenMode::kUpdate));
  if (TRY(file->try_lock(options.read_only ? File::Lock::kShared : File::Lock::kExclusive))) {
    return file;
  }
  return fail(
      Error(Error::Kind::kLocked,
            fmt::format("database at {} is locked by another process or handle", options.path)));
}

Result<ColumnFamilyConfig> stored_config(const CfManifest& record, const Options& options) {
  ColumnFamilyConfig config = ColumnFamilyConfig::decode(record.config);
  const std::string* const wanted = std::get_if<std::string>(&config.partition_scheme);
  if (wanted == nullptr) return config;
  const auto function = std::ranges::find_if(
      options.partition_fns, [&](const auto& candidate) { return candidate->name() == *wanted; });
  if (function == options.partition_fns.end()) {
    return invalid(
        fmt::format("column family {} was written with derived partition scheme {}, which is not "
                    "registered in Options::partition_fns",
                    quoted_text(record.name), quoted_text(*wanted)));
  }
  config.partition_scheme = *function;
  return config;
}

class Recovery {
 public:
  Recovery(DbInner& db, const Manifest& manifest)
      : db_(db), manifest_(manifest), last_seq_(manifest.last_seq) {}

  Result<> run() {
    TRY(restore_families());
    TRY(replay_log());
    if (last_seq_ > kHighestSeq) {
      return fail(Error(Error::Kind::kCorruption, "sequence number out of range"));
    }
    db_.pipeline.resume_after(last_seq_);
    if (db_.options.read_only) return {};

    TRY(sweep_orphans(*db_.store, manifest_));
    db_.store->start_remover();
    db_.flusher.start();
    db_.compactor.start();
    for (ColumnFamily* family : families_) db_.compactor.consider(*family);
    // Else a process that is killed again and again would find one more log to read each time.
    if (db_.buffer.wal().earlier_files() >= kMostLogs) (void)db_.pipeline.rotate();
    return {};
  }

 private:
  Result<> restore_families() {
    db_.catalog.resume_table_ids_at(std::max<uint64_t>(manifest_.next_file, 1));
    for (const CfManifest& record : manifest_.column_families) {
      ColumnFamilyConfig config = TRY(stored_config(record, db_.options));
      auto family = TRY(db_.make_family(record.name, std::move(config), families_.size()));
      std::shared_ptr<const Levels> levels = Levels::load(family->space, record.tables);
      families_.push_back(family.get());
      db_.catalog.restore(std::move(family), std::move(levels));
    }
    db_.catalog.resume_flushed_at(last_seq_);
    return {};
  }

  Result<> replay_log() {
    std::unordered_map<uint64_t, ColumnFamily*> by_id;
    for (ColumnFamily* family : families_) by_id[family->id] = family;
    bool has_gap = false;
    PutBatch puts;
    const auto replay = [&](std::span<const RecordRef> frame) {
      // What was flushed is in the tables, unless a merge has dropped it since.
      if (frame.front().seq <= last_seq_) return;
      has_gap |= frame.front().seq > last_seq_ + 1;
      last_seq_ = frame.back().seq;
      for (RecordRef record : frame) {
        if (record.key.size() < kFamilyIdSize) continue;
        const auto family = by_id.find(load_be<uint64_t>(record.key.data()));
        if (family == by_id.end()) continue;
        record.key.remove_prefix(kFamilyIdSize);
        const uint64_t hash = hashed_key(family->second->comparator(), record.key).hash;
        db_.buffer.insert(*family->second, record, hash, puts);
      }
      puts.finish();
    };
    const Options& options = db_.options;
    ReplayedWal log = TRY(replay_wal(*options.file_system, options.path,
                                     /*make_durable=*/!options.read_only, replay));
    // No crash leaves a gap: an older file is damaged or gone (docs/rivize.md).
    if (has_gap && !options.accept_gaps) {
      return fail(
          Error(Error::Kind::kCorruption, "commits are missing from the middle of the log"));
    }
    db_.may_lack_commits = log.is_cut_off || has_gap;
    return options.read_only ? Result<>() : db_.buffer.wal().start(std::move(log));
  }

  DbInner& db_;
  const Manifest& manifest_;
  std::vector<ColumnFamily*> families_;
  uint64_t last_seq_;
};

Result<std::shared_ptr<DbInner>> try_to_recover(Options options) {
  std::unique_ptr<File> lock_file = TRY(lock_directory(options));
  std::shared_ptr<TableStore> store = TRY(TableStore::open(options));
  const Manifest manifest = TRY(Manifest::load(*options.file_system, options.path));
  auto db = std::make_shared<DbInner>(std::move(options), std::move(lock_file), std::move(store));
  TRY(Recovery(*db, manifest).run());
  return db;
}

}  // namespace

Result<std::shared_ptr<DbInner>> recover(const Options& options) {
  if (options.path.empty()) return invalid("empty path");
  auto db = try_to_recover(options);
  // Some disks give back at the second attempt what they have refused or garbled at the first.
  if (!db && db.error().kind() == Error::Kind::kCorruption) db = try_to_recover(options);
  return db;
}

}  // namespace kelbrant::rivize
