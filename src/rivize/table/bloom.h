// The Bloom filter by which a point read skips a table that certainly lacks its key. It is built by
// one thread; once built or decoded, any number may ask it.

#pragma once

#include <cstdint>
#include <vector>

#include "base/bytes.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

class Bloom {
 public:
  // Lets every key pass.
  Bloom() = default;

  // Empty, and sized for this many keys. A rate outside (0, 1) counts as 0.01.
  Bloom(uint64_t keys, double false_positive_rate);

  static Result<Bloom> decode(ByteView bytes);
  Bytes encode() const;

  // `hash` is the key's `xxh3`.
  void add(uint64_t hash);
  bool may_contain(ByteView key, uint64_t hash) const;

  // Prefetches the memory that `may_contain` reads first.
  void prefetch(uint64_t hash) const;

 private:
  enum class Hash : uint8_t { kFnv = 0, kXxh3 = 1 };

  void resize(uint64_t bits, uint64_t probes);
  uint32_t position(uint32_t probe) const;

  std::vector<uint64_t> words_;
  uint64_t bits_ = 0;
  uint64_t reciprocal_ = 0;  // of the modulus, to take remainders without dividing
  uint32_t probes_ = 0;
  Hash hash_ = Hash::kXxh3;
};

}  // namespace kelbrant::rivize
