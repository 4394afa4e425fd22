// A data block in memory. Its entries are checked once, when it is parsed, and numbered, so that a
// cursor can step both ways and a search goes straight to the one entry it wants. It never changes.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/bytes.h"
#include "rivize/comparator.h"
#include "rivize/error.h"
#include "rivize/record.h"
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

 private:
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
