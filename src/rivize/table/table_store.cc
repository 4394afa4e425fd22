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

void TableStore::close() {
  files_.clear();
  const MutexLock lock(mutex_);
  awaiting_removal_.clear();
}

void TableStore::schedule_removal(const TableFiles& files) {
  const MutexLock lock(mutex_);
  awaiting_removal_.insert(files.klog);
}

// Under the lock, so that no removal is still under way when `close` returns.
void TableStore::remove_if_scheduled(const TableFiles& files) {
  const MutexLock lock(mutex_);
  if (awaiting_removal_.erase(files.klog) > 0) files.remove();
}

bool TableStore::awaits_removal(const std::string& klog_path) const {
  const MutexLock lock(mutex_);
  return awaiting_removal_.contains(klog_path);
}

}  // namespace kelbrant::rivize
