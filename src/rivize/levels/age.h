// The one test of age that decides when tables are dropped or moved.

#pragma once

#include <chrono>
#include <cstdint>

namespace kelbrant::rivize {

// Strictly older. The times come from files, so they are subtracted in 128 bits, without overflow.
constexpr bool is_older_than(__int128_t since_ns, std::chrono::microseconds age, int64_t now_ns) {
  return now_ns - since_ns > __int128_t{age.count()} * 1000;
}

}  // namespace kelbrant::rivize
