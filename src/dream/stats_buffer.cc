#include "dream/stats_buffer.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace kelbrant::dream {

void StatsBuffer::record_access(const graph::Uuid16& element, int64_t now_ms) {
  const MutexLock lock(accesses_mutex_);
  Access& access = accesses_[element];
  if (access.count != std::numeric_limits<uint64_t>::max()) ++access.count;
  access.last_ms = std::max(access.last_ms, now_ms);
}

void StatsBuffer::record_promotion(const graph::Uuid16& element, float boost) {
  if (!(boost > 0)) return;  // NaN too
  const MutexLock lock(promotions_mutex_);
  promotions_[element] += boost;
}

std::vector<graph::ImportanceDelta> StatsBuffer::drain_promotions() {
  std::unordered_map<graph::Uuid16, float> taken;
  {
    const MutexLock lock(promotions_mutex_);
    taken.swap(promotions_);
  }
  std::vector<graph::ImportanceDelta> promotions;
  promotions.reserve(taken.size());
  for (const auto& [element, boost] : taken) promotions.push_back({element, boost});
  return promotions;
}

graph::Result<uint64_t> StatsBuffer::flush_promotions(const graph::Store& store, uint32_t shard) {
  const std::vector<graph::ImportanceDelta> promotions = drain_promotions();
  if (promotions.empty()) return 0;
  return graph::flush_importance(store, shard, promotions);
}

}  // namespace kelbrant::dream
