// Searching sorted keys without touching them. Of each key the first 8 bytes after the prefix that
// all of them share are kept as a number, its head. A search runs over the heads, which lie densely
// in a few cache lines, and compares whole keys only where heads are equal.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "rivize/common/comparator.h"

namespace kelbrant::rivize {

inline size_t common_prefix_size(ByteView a, ByteView b) {
  return std::ranges::mismatch(a, b).in1 - a.begin();
}

// Padded with zeros, so that a smaller head means a smaller key.
inline uint64_t key_head(ByteView key, size_t prefix_size) {
  if (key.size() >= prefix_size + 8) return load_be<uint64_t>(key.data() + prefix_size);
  uint64_t head = 0;
  for (size_t at = prefix_size; at < key.size(); ++at) {
    head |= uint64_t{static_cast<uint8_t>(key[at])} << (56 - 8 * (at - prefix_size));
  }
  return head;
}

// The positions from `low` up to `high`, where whole keys must be compared with the target. Those
// before them are before the target, and those from `high` on are after it.
struct Candidates {
  size_t low = 0;
  size_t high = 0;

  size_t middle() const { return low + (high - low) / 2; }

  // The first position that is not `before` the target. Keys with equal heads form a group, such as
  // the edges of a node, and a seek mostly wants its start or its end: so those are tried first.
  template <typename Before>
  size_t search(Before before) const {
    if (low == high || before(high - 1)) return high;
    if (low == high - 1 || !before(low)) return low;
    Candidates rest{low + 1, high - 1};
    while (rest.low < rest.high) {
      if (const size_t probe = rest.middle(); before(probe)) {
        rest.low = probe + 1;
      } else {
        rest.high = probe;
      }
    }
    return rest.low;
  }
};

struct KeyHeads {
  ByteView prefix;
  std::span<const uint64_t> heads;  // empty unless the keys are in byte order

  // Among `count` keys.
  Candidates candidates(ByteView key, size_t count) const {
    if (heads.empty()) return {0, count};
    if (const int order = compare_bytes(key.substr(0, prefix.size()), prefix); order != 0) {
      return order < 0 ? Candidates{0, 0} : Candidates{count, count};
    }
    const uint64_t head = key_head(key, prefix.size());
    const size_t low = first_at_least(head);
    if (low == count || heads[low] != head) return {low, low};
    if (low + 1 == count || heads[low + 1] != head) return {low, low + 1};
    return {low, heads.back() == head ? count : first_at_least(head + 1)};
  }

 private:
  // Without branches, which here would be mispredicted every other time.
  size_t first_at_least(uint64_t head) const {
    const uint64_t* base = heads.data();
    for (size_t size = heads.size(); size > 1;) {
      const size_t half = size / 2;
      size -= half;
      __builtin_prefetch(base + size / 2);
      __builtin_prefetch(base + half + size / 2);
      base = base[half] < head ? base + half : base;
    }
    return base - heads.data() + (*base < head);
  }
};

}  // namespace kelbrant::rivize
