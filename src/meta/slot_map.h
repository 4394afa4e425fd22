// Which shard owns each slot. Groups and documents are hashed to slots, and only slots move between
// shards, so the cluster's routing has one size however much it stores.

#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/hash/hash.h"
#include "wire/pb/meta.h"

namespace kelbrant::meta {

inline constexpr uint32_t kSlotCount = 4096;

// The slot of a group's id, or of a document's.
constexpr uint32_t slot_of(ByteView key) { return fnv1a64(key) % kSlotCount; }

struct SlotMap {
  static SlotMap all_to(uint32_t shard);
  // A shorter list is filled up with zeros, and a longer one cut.
  static SlotMap from_proto(const pb::SlotMap& map);
  pb::SlotMap to_proto() const;

  bool operator==(const SlotMap&) const = default;

  std::array<uint32_t, kSlotCount> shards = {};  // 0 for a slot without a shard
};

// Gives each shard a run of slots, as equal as possible, in the order of the list.
std::vector<pb::SlotAssignment> distribute_slots(std::span<const uint32_t> shards);

}  // namespace kelbrant::meta
