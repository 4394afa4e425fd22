// What stored files hash beside XXH3: the names of families, by which the unified log knows them,
// and the keys in older Bloom filters. FNV-1a, but not from the published offset basis.

#pragma once

#include <cstdint>

#include "base/hash/hash.h"

namespace kelbrant::rivize {

constexpr uint64_t fnv_hash(ByteView bytes) { return fnv1a64(bytes, 0x14650fb0739d0383); }

}  // namespace kelbrant::rivize
