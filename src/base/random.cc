#include "base/random.h"

#include <unistd.h>

#include "base/result.h"

namespace kelbrant {

uint64_t fresh_seed() {
  uint64_t seed = 0;
  INVARIANT(getentropy(&seed, sizeof seed) == 0, "the operating system provides random bytes");
  return seed;
}

}  // namespace kelbrant
