// A data block in memory. Its entries are checked once, when it is parsed, and numbered, so that a
// cursor can step both ways and a search goes straight to the one entry it wants. It never changes.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/bytes.h"
#include "rivize/common/comparator.h"
#include "rivize/common/prefetch.h"
#include "rivize/common/record.h"
#include "rivize/error.h"
#include "rivize/table/cache.h"
#include "rivize/table/key_heads.h"

namespace kelbrant::rivize {

// One allocation: this object, the heads of the keys, the offsets of the entries, the entries.
class Block final : public CacheItem {
 public:
  static Result<std::unique_ptr<Block>> parse(ByteView body, bool has_restarts,
                                              Comparator comparator);

  static void operator delete(void* block) { ::operator delete(block); }

  // At least 1.
  size_t size() const { return size_; }

  void read(size_t position, Entry& entry) const {
    decode_entry(entries() + offsets()[position], entries() + entry_bytes_, entry);
  }

  // A cached block is rarely in the processor's caches, so a search has three steps, each of which
  // prefetches the memory that the next one reads. Callers can do other work in between.

  // Only a prefetch, so the block may already be freed. `size` is a guess.
  static void prefetch_heads(const void* block, size_t size) {
    constexpr size_t kFirstKey = 32;
    constexpr size_t kMost = 1024;
    prefetch_bytes(block, std::min(entries_offset(size) + kFirstKey, kMost));
  }
  Candidates candidates(ByteView key) const;
  // The position of the first entry at or after (key, seq); `size()` if there is none.
  size_t lower_bound(ByteView key, uint64_t seq, Candidates candidates) const;

  void prefetch_entries(size_t position, size_t bytes) const {
    const size_t offset = offsets()[position];
    prefetch_bytes(entries() + offset, std::min<size_t>(bytes, entry_bytes_ - offset));
  }

 private:
  static size_t entries_offset(size_t size) {
    return sizeof(Block) + size * (sizeof(uint64_t) + sizeof(uint32_t));
  }

  Block(size_t charge, size_t size, size_t entry_bytes, Comparator comparator);

  const uint64_t* heads() const { return reinterpret_cast<const uint64_t*>(this + 1); }
  const uint32_t* offsets() const { return reinterpret_cast<const uint32_t*>(heads() + size_); }
  const char* entries() const { return reinterpret_cast<const char*>(offsets() + size_); }

  const uint32_t size_;
  const uint32_t entry_bytes_;
  const Comparator comparator_;
  ByteView prefix_;  // of all keys
};

}  // namespace kelbrant::rivize
