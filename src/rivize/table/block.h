// A data block in memory. Its entries are checked once, when it is parsed, and numbered, so that a
// cursor can step both ways and a search goes straight to the one entry it wants. It never changes.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/bytes.h"
#include "rivize/common/comparator.h"
#include "rivize/common/record.h"
#include "rivize/common/striped.h"
#include "rivize/error.h"
#include "rivize/table/cache.h"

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

  // The position of the first entry at or after (key, seq); `size()` if there is none.
  size_t lower_bound(ByteView key, uint64_t seq) const;

  // A cached block is rarely in the processor's caches; asked for together, its misses overlap. The
  // first is about as much as a search reads of the heads and offsets.
  void prefetch_heads() const { prefetch(reinterpret_cast<const char*>(this), 512); }
  void prefetch_entries(size_t position, size_t bytes) const {
    const size_t offset = offsets()[position];
    prefetch(entries() + offset, std::min<size_t>(bytes, entry_bytes_ - offset));
  }

 private:
  static void prefetch(const char* from, size_t bytes) {
    for (size_t at = 0; at < bytes; at += kCacheLine) __builtin_prefetch(from + at);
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
