// How strongly two elements belong together, judged by how often they were activated together on
// this node. A pair's weight grows with use and halves in 14 idle days; after five co-activations
// the pair is potentiated, and its weight no longer falls below a half.
//
// Callers give a pair with its smaller uuid first; it is stored as given.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// The counter as it was last flushed, without the decay since then.
Result<std::optional<pb::CoactCounter>> get_coact(const ShardView& at, const Uuid16& a,
                                                  const Uuid16& b);

// The weight with its decay until now.
float coactivation_weight(const pb::CoactCounter& counter, int64_t now_us);

struct Coactivation {
  Uuid16 a;
  Uuid16 b;
  // The weight is multiplied by 1.01 to this power.
  double exponent = 0;
  uint32_t count = 0;
};

// Applies all records or none, and returns how many rows it wrote.
Result<uint64_t> flush_coact(const Store& store, uint32_t shard,
                             std::span<const Coactivation> records, int64_t now_us);

// Forgets the pairs, and returns how many were given.
Result<uint64_t> retire_coact(const Store& store, uint32_t shard,
                              std::span<const std::pair<Uuid16, Uuid16>> pairs);

}  // namespace kelbrant::graph
