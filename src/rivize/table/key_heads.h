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

struct KeyHeads {
  ByteView prefix;
  std::span<const uint64_t> heads;  // empty unless the keys are in byte order

  // The first of `count` positions that is not `before` a target with this key.
  template <typename Before>
  size_t search(ByteView key, size_t count, Before before) const {
    size_t low = 0;
    size_t high = count;
    if (!heads.empty()) {
      if (const int order = compare_bytes(key.substr(0, prefix.size()), prefix); order != 0) {
        return order < 0 ? 0 : count;
      }
      const uint64_t head = key_head(key, prefix.size());
      low = first_at_least(head);
      if (low == count || heads[low] != head) return low;
      high = low + 1;
      if (high < count && heads[high] == head) {
        high = std::upper_bound(heads.begin() + high, heads.end(), head) - heads.begin();
      }
    }
    while (low < high) {
      const size_t middle = low + (high - low) / 2;
      if (before(middle)) {
        low = middle + 1;
      } else {
        high = middle;
      }
    }
    return low;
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
