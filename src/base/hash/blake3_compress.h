// Internals that the single-block and the SIMD compression of BLAKE3 share. Use
// `base/hash/blake3.h`.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace kelbrant::blake3_detail {

using Words = std::array<uint32_t, 8>;

inline constexpr size_t kBlockSize = 64;
inline constexpr size_t kChunkSize = 1024;

inline constexpr Words kIv = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                              0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};

inline constexpr uint32_t kChunkStart = 1 << 0;
inline constexpr uint32_t kChunkEnd = 1 << 1;
inline constexpr uint32_t kParent = 1 << 2;
inline constexpr uint32_t kRoot = 1 << 3;
inline constexpr uint32_t kKeyedHash = 1 << 4;
inline constexpr uint32_t kDeriveKeyContext = 1 << 5;
inline constexpr uint32_t kDeriveKeyMaterial = 1 << 6;

// The order in which each of the seven rounds takes the message's words.
inline constexpr auto kSchedule = [] {
  constexpr uint8_t kPermutation[] = {2, 6, 3, 10, 7, 0, 4, 13, 1, 11, 12, 5, 9, 14, 15, 8};
  std::array<std::array<uint8_t, 16>, 7> rounds = {};
  for (size_t round = 0; round < rounds.size(); ++round) {
    for (uint8_t i = 0; i < 16; ++i) {
      rounds[round][i] = round == 0 ? i : rounds[round - 1][kPermutation[i]];
    }
  }
  return rounds;
}();

// The words of the state that each step of a round mixes: the columns, then the diagonals.
inline constexpr uint8_t kQuarters[8][4] = {{0, 4, 8, 12},  {1, 5, 9, 13},  {2, 6, 10, 14},
                                            {3, 7, 11, 15}, {0, 5, 10, 15}, {1, 6, 11, 12},
                                            {2, 7, 8, 13},  {3, 4, 9, 14}};

// Nodes of one level of the tree that lie side by side: whole chunks, or with `kParent` among the
// flags pairs of chaining values.
struct Level {
  const char* input;
  const Words& key;
  uint32_t flags;
  uint64_t first_chunk = 0;
};

// Computes a chaining value for each place of `out`, as many at once as the processor has lanes.
// `out` may begin where the input does.
void hash_level(const Level& level, std::span<Words> out);

}  // namespace kelbrant::blake3_detail
