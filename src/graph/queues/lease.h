// Leases: how long a worker's claim on a row of a queue keeps other workers away.

#pragma once

#include <cstdint>

namespace kelbrant::graph {

// No lease and no back-off is longer than a minute. One that ends later was written by a node whose
// clock is ahead, and counts as expired.
constexpr bool is_held_until(int64_t expires_at_us, int64_t now_us) {
  constexpr int64_t kLongestUs = 60'000'000;
  return expires_at_us > now_us && expires_at_us - now_us <= kLongestUs;
}

}  // namespace kelbrant::graph
