// The index of an open table: its filter, and the place and last key of each block, from either
// form of stored index. It also holds the blocks' slots in the block cache, so finding a block in
// the index is finding it in the cache. May be used from any thread.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/bytes.h"
#include "base/files/file.h"
#include "rivize/common/byte_reader.h"
#include "rivize/common/comparator.h"
#include "rivize/error.h"
#include "rivize/table/block.h"
#include "rivize/table/bloom.h"
#include "rivize/table/cache.h"
#include "rivize/table/format.h"
#include "rivize/table/manifest.h"

namespace kelbrant::rivize {

class TableIndex final : public CacheItem {
 public:
  static Result<std::unique_ptr<TableIndex>> load(const File& klog, uint64_t file_size,
                                                  Comparator comparator, Cache& block_cache);

  TableIndex(Comparator comparator, Cache& block_cache);
  ~TableIndex() override;

  // Whether the MANIFEST has the same to say of the table.
  bool is_of(const SstMeta& meta) const;

  const Bloom& bloom() const { return bloom_; }
  bool has_restarts() const { return footer_.has(Footer::kHasRestarts); }
  bool has_full_value_headers() const { return footer_.has(Footer::kFullValueHeaders); }

  size_t block_count() const { return blocks_.size(); }
  Extent extent(size_t block) const { return blocks_[block].extent; }
  CacheSlot<Block>& slot(size_t block) const { return slots_[block]; }

  // No key of the block is after this one, and no key of a later block is before it.
  ByteView separator(size_t block) const {
    return {keys_.data() + blocks_[block].key_offset, blocks_[block].key_size};
  }

  // The first block that can hold an entry at or after (key, seq); `block_count()` if none can.
  size_t lower_bound(ByteView key, uint64_t seq) const;

  // Prefetches for the first step of a search in the block, if it exists and is cached.
  void prefetch(size_t block) const {
    if (block >= slots_.size()) return;
    if (const void* cached = Cache::address(slots_[block])) {
      Block::prefetch_heads(cached, entries_per_block_);
    }
  }

 private:
  struct BlockRecord {
    size_t key_offset;
    size_t key_size;
    uint64_t seq;
    Extent extent;
  };

  Result<> read_entries(ByteReader& in, uint64_t limit);
  uint64_t data_end() const { return blocks_.empty() ? 0 : blocks_.back().extent.end(); }

  const Comparator comparator_;
  Footer footer_;
  size_t entries_per_block_ = 0;
  Bloom bloom_;
  ByteView prefix_;  // of all separators
  std::vector<uint64_t> heads_;
  mutable std::vector<CacheSlot<Block>> slots_;
  std::vector<BlockRecord> blocks_;
  Bytes keys_;
  Cache& block_cache_;
};

}  // namespace kelbrant::rivize
