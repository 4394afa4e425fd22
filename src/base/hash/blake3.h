// BLAKE3, the cryptographic hash behind derived identifiers, digests in keys and content ids.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant {

using Blake3Digest = std::array<uint8_t, 32>;
using Blake3Key = std::array<uint8_t, 32>;

Blake3Digest blake3(ByteView input);
Blake3Digest blake3_keyed(const Blake3Key& key, ByteView input);
Blake3Key blake3_derive_key(std::string_view context, ByteView key_material);

struct Blake3Node;

// Hashes input that comes in pieces, or gives output of another length. It allocates nothing.
class Blake3 {
 public:
  Blake3();
  static Blake3 keyed(const Blake3Key& key);
  static Blake3 derive_key(std::string_view context);

  Blake3& update(ByteView input);

  // Of the input so far; more may follow. A shorter output is the beginning of a longer one.
  Blake3Digest finalize() const;
  void finalize_into(std::span<uint8_t> output) const;

 private:
  using Words = std::array<uint32_t, 8>;

  Blake3(const Words& key, uint32_t flags);

  size_t chunk_size() const;
  void append_to_chunk(ByteView input);
  Blake3Node chunk_node() const;
  size_t append_subtree(ByteView input);
  void push_subtree(const Words& value, uint64_t chunks);
  void merge_subtrees();

  Words key_;
  uint32_t flags_;

  // The unfinished chunk. Its last block waits here until it is known whether more follows.
  Words chunk_value_;
  uint32_t chunk_blocks_done_ = 0;
  uint32_t block_size_ = 0;
  std::array<char, 64> block_ = {};

  // The chaining values of the finished subtrees, largest first: one for each bit of the number of
  // chunks, and one more because the newest two are not merged while they could still be the root.
  uint64_t chunks_done_ = 0;
  size_t subtree_count_ = 0;
  std::array<Words, 55> subtrees_;
};

}  // namespace kelbrant
