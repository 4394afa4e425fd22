// BLAKE3 over many nodes at once: each lane of a vector works on a node of its own. Highway
// includes this file once for every instruction set and picks the best at run time.

#include <algorithm>

#include "base/hash/blake3_compress.h"

// Vectors whose size is not known at compile time cannot be kept in arrays.
#define HWY_DISABLED_TARGETS (HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "base/hash/blake3_simd.cc"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace kelbrant::blake3_detail::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::CappedTag<uint32_t, 16> kTag;
constexpr size_t kLanes = hn::MaxLanes(kTag);
using Vector = hn::Vec<decltype(kTag)>;

template <int kBits>
HWY_INLINE Vector rotate_right(Vector words) {
#if HWY_TARGET == HWY_AVX2 || HWY_TARGET == HWY_SSE4 || HWY_TARGET == HWY_SSSE3
  // These have no rotation, but whole bytes take one shuffle in place of two shifts and an or.
  if constexpr (kBits % 8 == 0) {
    constexpr uint32_t kFirst = kBits == 8 ? 0x00030201 : 0x01000302;
    alignas(16) static constexpr uint32_t kOrder[] = {kFirst, kFirst + 0x04040404,
                                                      kFirst + 0x08080808, kFirst + 0x0c0c0c0c};
    return hn::TableLookupBytes(words, hn::LoadDup128(kTag, kOrder));
  }
#endif
  return hn::RotateRight<kBits>(words);
}

// Half of the mixing function, on four columns or four diagonals in step: that leaves the processor
// four independent chains of instructions.
template <int kRotateD, int kRotateB>
HWY_INLINE void half_mix(Vector (&v)[16], const uint8_t (*quarters)[4], const Vector (&message)[16],
                         const uint8_t* order) {
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    const auto [a, b, c, d] = quarters[i];
    v[a] = hn::Add(hn::Add(v[a], message[order[2 * i]]), v[b]);
    v[d] = rotate_right<kRotateD>(hn::Xor(v[d], v[a]));
    v[c] = hn::Add(v[c], v[d]);
    v[b] = rotate_right<kRotateB>(hn::Xor(v[b], v[c]));
  }
}

#if HWY_TARGET == HWY_SCALAR

HWY_INLINE void load_message(const char* const* inputs, size_t offset, Vector (&message)[16]) {
  hwy::CopyBytes<kBlockSize>(inputs[0] + offset, message);
}

#else

// Four words from every fourth input, one input after the other.
template <typename Tag>
HWY_INLINE hn::Vec<Tag> load_row(Tag tag, const char* const* inputs, size_t offset) {
  if constexpr (hn::MaxLanes(Tag()) == 4) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(inputs[0] + offset);
    return hn::BitCast(tag, hn::LoadU(hn::Repartition<uint8_t, Tag>(), bytes));
  } else {
    constexpr hn::Half<Tag> kHalf;
    return hn::Combine(tag, load_row(kHalf, inputs + hn::MaxLanes(kHalf), offset),
                       load_row(kHalf, inputs, offset));
  }
}

// Transposes one block of each input, so that `message[i]` holds word i of them all.
HWY_INLINE void load_message(const char* const* inputs, size_t offset, Vector (&message)[16]) {
  constexpr hn::Repartition<uint64_t, decltype(kTag)> kPairs;
#pragma GCC unroll 4
  for (size_t word = 0; word < 16; word += 4) {
    const size_t at = offset + 4 * word;
    const Vector a = load_row(kTag, inputs, at), b = load_row(kTag, inputs + 1, at);
    const Vector c = load_row(kTag, inputs + 2, at), d = load_row(kTag, inputs + 3, at);
    const auto ab_low = hn::BitCast(kPairs, hn::InterleaveLower(kTag, a, b));
    const auto ab_high = hn::BitCast(kPairs, hn::InterleaveUpper(kTag, a, b));
    const auto cd_low = hn::BitCast(kPairs, hn::InterleaveLower(kTag, c, d));
    const auto cd_high = hn::BitCast(kPairs, hn::InterleaveUpper(kTag, c, d));
    message[word] = hn::BitCast(kTag, hn::InterleaveLower(kPairs, ab_low, cd_low));
    message[word + 1] = hn::BitCast(kTag, hn::InterleaveUpper(kPairs, ab_low, cd_low));
    message[word + 2] = hn::BitCast(kTag, hn::InterleaveLower(kPairs, ab_high, cd_high));
    message[word + 3] = hn::BitCast(kTag, hn::InterleaveUpper(kPairs, ab_high, cd_high));
  }
}

#endif

// The first eight words of `v` hold the chaining values, before and after.
HWY_INLINE void compress(Vector (&v)[16], const Vector (&message)[16],
                         const uint32_t (&counters)[2][kLanes], uint32_t flags) {
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) v[8 + i] = hn::Set(kTag, kIv[i]);
  v[12] = hn::LoadU(kTag, counters[0]);
  v[13] = hn::LoadU(kTag, counters[1]);
  v[14] = hn::Set(kTag, kBlockSize);
  v[15] = hn::Set(kTag, flags);
#pragma GCC unroll 7
  for (const auto& order : kSchedule) {
    half_mix<16, 12>(v, kQuarters, message, &order[0]);
    half_mix<8, 7>(v, kQuarters, message, &order[1]);
    half_mix<16, 12>(v, kQuarters + 4, message, &order[8]);
    half_mix<8, 7>(v, kQuarters + 4, message, &order[9]);
  }
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) v[i] = hn::Xor(v[i], v[i + 8]);
}

// The nodes from `first` on, at most one for each lane.
void hash_lanes(const Level& level, size_t first, std::span<Words> out) {
  const bool chunks = (level.flags & kParent) == 0;
  const size_t node_size = chunks ? kChunkSize : kBlockSize;
  const char* inputs[kLanes];
  uint32_t counters[2][kLanes];
  for (size_t lane = 0; lane < kLanes; ++lane) {
    const size_t node = first + std::min(lane, out.size() - 1);  // spare lanes repeat the last
    const uint64_t counter = chunks ? level.first_chunk + node : 0;
    inputs[lane] = level.input + node * node_size;
    counters[0][lane] = static_cast<uint32_t>(counter);
    counters[1][lane] = static_cast<uint32_t>(counter >> 32);
  }

  Vector v[16], message[16];
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) v[i] = hn::Set(kTag, level.key[i]);
  for (size_t offset = 0; offset < node_size; offset += kBlockSize) {
    uint32_t flags = level.flags;
    if (chunks && offset == 0) flags |= kChunkStart;
    if (offset == kChunkSize - kBlockSize) flags |= kChunkEnd;
    load_message(inputs, offset, message);
    compress(v, message, counters, flags);
  }

  uint32_t words[8][kLanes];
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) hn::StoreU(v[i], kTag, words[i]);
  for (size_t lane = 0; lane < out.size(); ++lane) {
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) out[lane][i] = words[i][lane];
  }
}

void hash_nodes(const Level& level, std::span<Words> out) {
  for (size_t first = 0; first < out.size(); first += kLanes) {
    hash_lanes(level, first, out.subspan(first, std::min(kLanes, out.size() - first)));
  }
}

}  // namespace
}  // namespace kelbrant::blake3_detail::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace kelbrant::blake3_detail {

HWY_EXPORT(hash_nodes);

void hash_level(const Level& level, std::span<Words> out) {
  HWY_DYNAMIC_DISPATCH(hash_nodes)(level, out);
}

}  // namespace kelbrant::blake3_detail
#endif
