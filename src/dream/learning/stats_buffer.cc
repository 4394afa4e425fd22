#include "dream/learning/stats_buffer.h"

#include <algorithm>

namespace kelbrant::dream {

void StatsBuffer::record_accesses(std::span<const graph::Uuid16> elements, int64_t now_ms) {
  const MutexLock lock(mutex_);
  for (const graph::Uuid16& element : elements) {
    Use* const use = accesses_.find_or_add(element);
    if (!use) continue;
    ++use->count;
    use->last_ms = std::max(use->last_ms, now_ms);
  }
}

void StatsBuffer::record_promotion(const graph::Uuid16& element, float boost) {
  if (!(boost > 0)) return;  // NaN too
  const MutexLock lock(mutex_);
  if (float* const sum = boosts_.find_or_add(element)) *sum += boost;
}

std::vector<graph::ElementAccess> StatsBuffer::drain_accesses() {
  decltype(accesses_.take()) taken;
  {
    const MutexLock lock(mutex_);
    taken = accesses_.take();
  }
  std::vector<graph::ElementAccess> records;
  records.reserve(taken.size());
  for (const auto& [element, use] : taken) records.push_back({element, use.count, use.last_ms});
  return records;
}

Result<uint64_t> StatsBuffer::flush_promotions(const graph::Store& store, uint32_t shard,
                                               const graph::GroupDigest& group) {
  decltype(boosts_.take()) taken;
  {
    const MutexLock lock(mutex_);
    taken = boosts_.take();
  }
  std::vector<graph::ImportanceDelta> records;
  records.reserve(taken.size());
  for (const auto& [element, boost] : taken) records.push_back({element, boost});
  return graph::flush_importance(store, shard, group, records);
}

}  // namespace kelbrant::dream
