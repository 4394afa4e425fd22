// An endless sequence of valid batches for a small world, in which the same few elements are put,
// linked, merged, deleted and wiped in every order. Batch `number` is the same for the same seed,
// whatever came before it.

#pragma once

#include <cstdint>

#include "wire/pb/effects.h"

namespace kelbrant::graph {

pb::EffectsBatch random_batch(uint64_t seed, uint64_t number, uint32_t shard);

}  // namespace kelbrant::graph
