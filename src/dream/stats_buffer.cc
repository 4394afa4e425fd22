#include "dream/stats_buffer.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace kelbrant::dream {
namespace {

template <typename Record>
using Records = std::unordered_map<graph::Uuid16, Record>;

template <typename Record>
std::vector<Record> list_of(const Records<Record>& records) {
  std::vector<Record> list;
  list.reserve(records.size());
  for (const auto& [element, record] : records) list.push_back(record);
  return list;
}

}  // namespace

void StatsBuffer::record_access(const graph::Uuid16& element, int64_t now_ms) {
  const MutexLock lock(mutex_);
  graph::ElementAccess& access = accesses_.try_emplace(element, element).first->second;
  ++access.access_count;
  access.last_access_ms = std::max(access.last_access_ms, now_ms);
}

void StatsBuffer::record_promotion(const graph::Uuid16& element, float boost) {
  if (!(boost > 0)) return;  // NaN too
  const MutexLock lock(mutex_);
  promotions_.try_emplace(element, element).first->second.delta += boost;
}

graph::Result<uint64_t> StatsBuffer::flush_accesses(const graph::Store& store, uint32_t shard) {
  Records<graph::ElementAccess> taken;
  {
    const MutexLock lock(mutex_);
    taken.swap(accesses_);
  }
  return graph::flush_accesses(store, shard, list_of(taken));
}

graph::Result<uint64_t> StatsBuffer::flush_promotions(const graph::Store& store, uint32_t shard) {
  Records<graph::ImportanceDelta> taken;
  {
    const MutexLock lock(mutex_);
    taken.swap(promotions_);
  }
  return graph::flush_importance(store, shard, list_of(taken));
}

}  // namespace kelbrant::dream
