#include "meta/slot_map.h"

#include <algorithm>

namespace kelbrant::meta {

SlotMap SlotMap::all_to(uint32_t shard) {
  SlotMap map;
  map.shards.fill(shard);
  return map;
}

SlotMap SlotMap::from_proto(const pb::SlotMap& map) {
  SlotMap result;
  std::copy_n(map.shards.begin(), std::min<size_t>(map.shards.size(), kSlotCount),
              result.shards.begin());
  return result;
}

pb::SlotMap SlotMap::to_proto() const { return {.shards = {shards.begin(), shards.end()}}; }

std::vector<pb::SlotAssignment> distribute_slots(std::span<const uint32_t> shards) {
  std::vector<pb::SlotAssignment> assignments;
  if (shards.empty()) return assignments;
  for (uint32_t slot = 0; slot < kSlotCount; ++slot) {
    assignments.push_back({.slot = slot, .shard = shards[slot * shards.size() / kSlotCount]});
  }
  return assignments;
}

}  // namespace kelbrant::meta
