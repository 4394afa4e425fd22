#include "rivize/table/table_store.h"

#include <algorithm>

#include <fmt/core.h>

#include "rivize/common/descriptors.h"

namespace kelbrant::rivize {
namespace {

constexpr size_t kBlockCacheShards = 16;

}  // namespace

std::string Tier::family_dir(std::string_view family) const {
  return fmt::format("{}/{}{}", root, kFamilyDirPrefix, family);
}

Result<std::shared_ptr<TableStore>> TableStore::open(const Options& options) {
  auto store = std::make_shared<TableStore>(options);
  for (const Tier& tier : store->tiers()) {
    if (&tier != &store->home()) TRY(tier.file_system->create_dirs(tier.root));
  }
  return store;
}

TableStore::TableStore(const Options& options)
    : tiers_{{std::string(kHomeTier), options.path, options.file_system}},
      clock_(*options.clock),
      on_damaged_file_(options.on_damaged_file),
      caches_blocks_(options.block_cache_bytes > 0),
      blocks_(options.block_cache_bytes, kBlockCacheShards),
      indexes_(options.table_cache_capacity, 1),
      files_(options.file_cache_capacity, 1) {
  for (const TierDef& tier : options.tiers) {
    if (tier.name == kHomeTier || find_tier(tier.name) != nullptr) continue;
    tiers_.push_back(
        {tier.name, tier.path, tier.file_system ? tier.file_system : options.file_system});
  }
}

const Tier* TableStore::find_tier(std::string_view name) const {
  const auto tier = std::ranges::find(tiers_.begin() + 1, tiers_.end(), name, &Tier::name);
  return tier != tiers_.end() ? &*tier : nullptr;
}

const Tier& TableStore::resolve(const std::optional<std::string>& tier) const {
  const Tier* const named = tier ? find_tier(*tier) : nullptr;
  return named != nullptr ? *named : home();
}

IoResult<std::unique_ptr<File>> TableStore::open_file(FileSystem& file_system,
                                                      const std::string& path, OpenMode mode) {
  auto file = file_system.open(path, mode);
  if (file || !is_out_of_descriptors(file.error())) return file;
  close_cached_files();
  return file_system.open(path, mode);
}

void TableStore::report_damage(const std::string& path, const Error& error) {
  {
    const MutexLock lock(mutex_);
    if (closed_ || !damaged_.insert(path).second) return;
  }
  if (on_damaged_file_) on_damaged_file_(path, error);
}

void TableStore::start_remover() {
  {
    const MutexLock lock(mutex_);
    has_remover_ = true;
  }
  remover_ = Thread("vesk-remove", [this] { run_remover(); }, "spawn file remover");
}

void TableStore::run_remover() {
  MutexLock lock(mutex_);
  while (true) {
    while (removals_.empty() && !closed_) removals_changed_.wait(mutex_);
    if (removals_.empty()) return;
    const TableFiles& files = removals_.front();
    {
      MutexUnlock unlock(mutex_);
      files.remove();
    }
    awaiting_removal_.erase(files.klog);
    removals_.pop_front();
    removals_changed_.notify_all();
  }
}

void TableStore::await_removals() {
  MutexLock lock(mutex_);
  while (!removals_.empty()) removals_changed_.wait(mutex_);
}

void TableStore::close() {
  files_.clear();
  {
    const MutexLock lock(mutex_);
    closed_ = true;
    removals_changed_.notify_all();
  }
  remover_.join();
}

void TableStore::schedule_removal(const TableFiles& files) {
  const MutexLock lock(mutex_);
  awaiting_removal_.insert(files.klog);
}

void TableStore::remove_if_scheduled(const TableFiles& files) {
  const MutexLock lock(mutex_);
  if (closed_ || !awaiting_removal_.contains(files.klog)) return;
  if (has_remover_) {
    removals_.push_back(files);
    removals_changed_.notify_all();
  } else {
    files.remove();  // under the lock, so that none is still under way when `close` returns
    awaiting_removal_.erase(files.klog);
  }
}

bool TableStore::awaits_removal(const std::string& klog_path) const {
  const MutexLock lock(mutex_);
  return awaiting_removal_.contains(klog_path);
}

}  // namespace kelbrant::rivize
