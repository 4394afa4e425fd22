#include "rivize/table/table_store.h"

#include <algorithm>

#include <fmt/core.h>

#include "rivize/table/table_files.h"

namespace kelbrant::rivize {
namespace {

constexpr size_t kBlockCacheShards = 16;

}  // namespace

std::string Tier::family_dir(std::string_view family) const {
  return fmt::format("{}/{}{}", root, kFamilyDirPrefix, family);
}

void StripedCounter::increment() {
  static std::atomic<size_t> threads = 0;
  thread_local const size_t thread = threads++;
  stripes_[thread % stripes_.size()].count.fetch_add(1, std::memory_order_relaxed);
}

uint64_t StripedCounter::sum() const {
  uint64_t sum = 0;
  for (const Stripe& stripe : stripes_) sum += stripe.count.load(std::memory_order_relaxed);
  return sum;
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

bool TableStore::awaits_removal(const std::string& klog_path) const {
  const MutexLock lock(mutex_);
  return awaiting_removal_.contains(klog_path);
}

}  // namespace kelbrant::rivize
