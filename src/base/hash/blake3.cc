#include "base/hash/blake3.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/hash/blake3_compress.h"

namespace kelbrant {

using namespace blake3_detail;

// A compression that is ready to run. Whether it is the root is only known later.
struct Blake3Node {
  Words value;
  std::array<uint32_t, 16> message;
  uint64_t counter;
  uint32_t size;
  uint32_t flags;
};

namespace {

// Enough to keep the lanes busy with parents too; their chaining values take 8 KiB of stack.
constexpr uint64_t kMaxSubtreeChunks = 256;

// One block is one long chain of dependencies, which plain registers run faster than vectors.
[[gnu::always_inline]] inline std::array<uint32_t, 16> run_rounds(const Blake3Node& node) {
  const Words& h = node.value;
  const auto low = static_cast<uint32_t>(node.counter);
  const auto high = static_cast<uint32_t>(node.counter >> 32);
  std::array<uint32_t, 16> v = {h[0],   h[1],   h[2],   h[3],   h[4], h[5], h[6],      h[7],
                                kIv[0], kIv[1], kIv[2], kIv[3], low,  high, node.size, node.flags};
#pragma GCC unroll 7
  for (const auto& order : kSchedule) {
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) {
      const auto [a, b, c, d] = kQuarters[i];
      v[a] += node.message[order[2 * i]] + v[b];
      v[d] = std::rotr(v[d] ^ v[a], 16);
      v[c] += v[d];
      v[b] = std::rotr(v[b] ^ v[c], 12);
      v[a] += node.message[order[2 * i + 1]] + v[b];
      v[d] = std::rotr(v[d] ^ v[a], 8);
      v[c] += v[d];
      v[b] = std::rotr(v[b] ^ v[c], 7);
    }
  }
  return v;
}

Words chaining_value(const Blake3Node& node) {
  const auto v = run_rounds(node);
  Words value;
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) value[i] = v[i] ^ v[i + 8];
  return value;
}

void write_root_output(Blake3Node root, std::span<uint8_t> output) {
  root.flags |= kRoot;
  for (root.counter = 0; !output.empty(); ++root.counter) {
    auto v = run_rounds(root);
    for (int i = 0; i < 8; ++i) {
      v[i] ^= v[i + 8];
      v[i + 8] ^= root.value[i];
    }
    const size_t count = std::min(output.size(), kBlockSize);
    std::memcpy(output.data(), v.data(), count);
    output = output.subspan(count);
  }
}

Blake3Node parent_node(const Words& left, const Words& right, const Words& key, uint32_t flags) {
  Blake3Node node = {key, {}, 0, kBlockSize, flags | kParent};
  std::ranges::copy(right, std::ranges::copy(left, node.message.begin()).out);
  return node;
}

Blake3Digest hash_single_block(const Words& key, uint32_t flags, ByteView input) {
  Blake3Node root = {
      key, {}, 0, static_cast<uint32_t>(input.size()), flags | kChunkStart | kChunkEnd | kRoot};
  input.copy(reinterpret_cast<char*>(root.message.data()), kBlockSize);
  return std::bit_cast<Blake3Digest>(chaining_value(root));
}

}  // namespace

Blake3Digest blake3(ByteView input) {
  if (input.size() <= kBlockSize) return hash_single_block(kIv, 0, input);
  return Blake3().update(input).finalize();
}

Blake3Digest blake3_keyed(const Blake3Key& key, ByteView input) {
  return Blake3::keyed(key).update(input).finalize();
}

Blake3Key blake3_derive_key(std::string_view context, ByteView key_material) {
  return Blake3::derive_key(context).update(key_material).finalize();
}

Blake3::Blake3() : Blake3(kIv, 0) {}

Blake3::Blake3(const Words& key, uint32_t flags) : key_(key), flags_(flags), chunk_value_(key) {}

Blake3 Blake3::keyed(const Blake3Key& key) { return {std::bit_cast<Words>(key), kKeyedHash}; }

Blake3 Blake3::derive_key(std::string_view context) {
  const Blake3Key key = Blake3(kIv, kDeriveKeyContext).update(context).finalize();
  return {std::bit_cast<Words>(key), kDeriveKeyMaterial};
}

Blake3& Blake3::update(ByteView input) {
  while (!input.empty()) {
    if (chunk_size() == kChunkSize) {
      push_subtree(chaining_value(chunk_node()), 1);
      chunk_value_ = key_;
      chunk_blocks_done_ = block_size_ = 0;
    }
    if (chunk_size() == 0 && input.size() >= 2 * kChunkSize && chunks_done_ % 2 == 0) {
      input.remove_prefix(append_subtree(input));
    } else {
      merge_subtrees();
      const ByteView fitting = input.substr(0, kChunkSize - chunk_size());
      append_to_chunk(fitting);
      input.remove_prefix(fitting.size());
    }
  }
  return *this;
}

Blake3Digest Blake3::finalize() const {
  Blake3Digest digest;
  finalize_into(digest);
  return digest;
}

void Blake3::finalize_into(std::span<uint8_t> output) const {
  size_t left = subtree_count_;
  Blake3Node node = chunk_node();
  if (chunk_size() == 0 && left > 0) {
    left -= 2;
    node = parent_node(subtrees_[left], subtrees_[left + 1], key_, flags_);
  }
  while (left > 0) node = parent_node(subtrees_[--left], chaining_value(node), key_, flags_);
  write_root_output(node, output);
}

size_t Blake3::chunk_size() const { return chunk_blocks_done_ * kBlockSize + block_size_; }

void Blake3::append_to_chunk(ByteView input) {
  while (!input.empty()) {
    if (block_size_ == kBlockSize) {
      Blake3Node node = chunk_node();
      node.flags &= ~kChunkEnd;
      chunk_value_ = chaining_value(node);
      ++chunk_blocks_done_;
      block_size_ = 0;
    }
    if (block_size_ == 0) block_ = {};
    const size_t count = input.copy(&block_[block_size_], kBlockSize - block_size_);
    block_size_ += count;
    input.remove_prefix(count);
  }
}

Blake3Node Blake3::chunk_node() const {
  return {chunk_value_, std::bit_cast<std::array<uint32_t, 16>>(block_), chunks_done_, block_size_,
          flags_ | kChunkEnd | (chunk_blocks_done_ == 0 ? kChunkStart : 0)};
}

// Hashes the largest whole subtree that can begin here, and returns its length. Its two halves are
// kept apart, since their parent is the root if nothing follows.
size_t Blake3::append_subtree(ByteView input) {
  const uint64_t aligned = uint64_t{1} << std::countr_zero(chunks_done_ | kMaxSubtreeChunks);
  const uint64_t chunks = std::min(aligned, std::bit_floor(input.size() / kChunkSize));
  Words values[kMaxSubtreeChunks];
  hash_level({input.data(), key_, flags_, chunks_done_}, {values, chunks});
  for (size_t parents = chunks / 2; parents >= 2; parents /= 2) {
    hash_level({reinterpret_cast<const char*>(values), key_, flags_ | kParent}, {values, parents});
  }
  push_subtree(values[0], chunks / 2);
  push_subtree(values[1], chunks / 2);
  return chunks * kChunkSize;
}

void Blake3::push_subtree(const Words& value, uint64_t chunks) {
  merge_subtrees();
  subtrees_[subtree_count_++] = value;
  chunks_done_ += chunks;
}

// Only called once more input is known to follow, so none of these parents is the root.
void Blake3::merge_subtrees() {
  if (subtree_count_ < 2) return;
  for (const size_t merged = std::popcount(chunks_done_); subtree_count_ > merged;) {
    const Words& right = subtrees_[--subtree_count_];
    Words& left = subtrees_[subtree_count_ - 1];
    left = chaining_value(parent_node(left, right, key_, flags_));
  }
}

}  // namespace kelbrant
