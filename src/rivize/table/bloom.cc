#include "rivize/table/bloom.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <fmt/core.h>

#include "rivize/common/byte_reader.h"
#include "rivize/common/fnv.h"
#include "rivize/common/prefetch.h"

namespace kelbrant::rivize {
namespace {

constexpr uint64_t kMinKeys = 1024;
constexpr uint64_t kMinBits = 64;
constexpr uint64_t kMaxBits = std::numeric_limits<uint32_t>::max();
constexpr uint64_t kMaxProbes = 30;
constexpr double kLn2 = 0.6931471805599453;
constexpr double kLn2Squared = 0.4804530139182014;
constexpr double kLnDefaultRate = -4.605170185988091;

uint64_t words_for(uint64_t bits) { return bits / 64 + (bits % 64 != 0); }

}  // namespace

Bloom::Bloom(uint64_t keys, double false_positive_rate) {
  const double count = std::max(keys, kMinKeys);
  const bool usable = false_positive_rate > 0 && false_positive_rate < 1;
  const double bits =
      (usable ? std::log(false_positive_rate) : kLnDefaultRate) * count / -kLn2Squared;
  resize(std::clamp(static_cast<uint64_t>(bits) + 1, kMinBits, kMaxBits),
         std::max<uint64_t>(bits / count * kLn2 + 0.5, 1));
}

void Bloom::resize(uint64_t bits, uint64_t probes) {
  words_.resize(words_for(bits));
  bits_ = bits;
  // Positions are taken modulo the low half of the bit count. Asking fewer probes than were set
  // can only let more keys pass.
  if (const auto modulus = static_cast<uint32_t>(bits); modulus != 0) {
    reciprocal_ = std::numeric_limits<uint64_t>::max() / modulus + 1;
    probes_ = std::min(probes, kMaxProbes);
  }
}

// probe % modulus, after Lemire, Kaser and Kurz, "Faster remainder by direct computation".
inline uint32_t Bloom::position(uint32_t probe) const {
  return (static_cast<__uint128_t>(reciprocal_ * probe) * static_cast<uint32_t>(bits_)) >> 64;
}

Result<Bloom> Bloom::decode(ByteView bytes) {
  ByteReader in(bytes);
  const uint64_t bits = in.varint();
  const uint64_t probes = in.varint();
  const ByteView words = in.take(words_for(bits) * sizeof(uint64_t));
  if (!in.ok()) return fail(Error(Error::Kind::kCorruption, "bloom: truncated"));
  const uint8_t hash = in.rest().empty() ? 0 : in.fixed<uint8_t>();
  if (static_cast<Hash>(hash) > Hash::kXxh3) {
    return fail(Error(Error::Kind::kCorruption, fmt::format("bloom: unknown hash id {}", hash)));
  }
  Bloom bloom;
  bloom.resize(bits, probes);
  bloom.hash_ = static_cast<Hash>(hash);
  words.copy(reinterpret_cast<char*>(bloom.words_.data()), words.size());
  return bloom;
}

Bytes Bloom::encode() const {
  Bytes out;
  append_varint(out, bits_);
  append_varint(out, probes_);
  out.append(reinterpret_cast<const char*>(words_.data()), words_.size() * sizeof(uint64_t));
  append_le(out, static_cast<uint8_t>(hash_));
  return out;
}

void Bloom::add(uint64_t hash) {
  uint32_t probe = hash;
  for (uint32_t i = 0; i < probes_; ++i, probe += hash >> 32) {
    const uint32_t bit = position(probe);
    words_[bit / 64] |= uint64_t{1} << (bit % 64);
  }
}

void Bloom::prefetch(uint64_t hash) const {
  uint32_t probe = hash;
  for (uint32_t i = 0; i < std::min(probes_, 4u); ++i, probe += hash >> 32) {
    prefetch_bytes(&words_[position(probe) / 64], sizeof(uint64_t));
  }
}

bool Bloom::may_contain(ByteView key, uint64_t hash) const {
  if (hash_ == Hash::kFnv) hash = fnv_hash(key);
  // Tests four bits at a time, so that cache misses overlap and the branch is mostly predicted.
  uint32_t probe = hash;
  uint64_t all_set = 1;
  for (uint32_t i = 1; i <= probes_; ++i, probe += hash >> 32) {
    const uint32_t bit = position(probe);
    all_set &= words_[bit / 64] >> (bit % 64);
    if (i % 4 == 0 && all_set == 0) break;
  }
  return all_set != 0;
}

}  // namespace kelbrant::rivize
