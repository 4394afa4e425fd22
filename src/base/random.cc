#include "base/random.h"

#include <algorithm>

#include <unistd.h>

#include "base/result.h"

namespace kelbrant {

uint64_t fresh_seed() {
  uint64_t seed = 0;
  INVARIANT(getentropy(&seed, sizeof seed) == 0, "the operating system provides random bytes");
  return seed;
}

void fill_secure_random(std::span<uint8_t> bytes) {
  constexpr size_t kMostAtOnce = 256;
  while (!bytes.empty()) {
    const auto part = bytes.first(std::min(bytes.size(), kMostAtOnce));
    if (getentropy(part.data(), part.size()) != 0) fatal("OS CSPRNG unavailable");
    bytes = bytes.subspan(part.size());
  }
}

}  // namespace kelbrant
