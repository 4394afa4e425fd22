#include "rivize/table/table_index.h"

#include <algorithm>

#include "rivize/table/btree_index.h"
#include "rivize/table/key_heads.h"

namespace kelbrant::rivize {
namespace {

Result<Footer> read_footer(const File& klog, uint64_t file_size) {
  if (file_size < Footer::kSize) return corrupt_table();
  const uint64_t offset = file_size - Footer::kSize;
  Bytes stored(Footer::kSize, '\0');
  TRY(klog.read_exact_at(offset, stored));
  const Footer footer = TRY(Footer::decode(stored));
  if (!footer.index.ends_by(offset) || !footer.bloom.ends_by(footer.index.offset)) {
    return corrupt_table();
  }
  return footer;
}

Result<Bytes> read_block(const File& file, Extent extent) {
  Bytes framed(extent.size, '\0');
  TRY(file.read_exact_at(extent.offset, framed));
  Bytes buffer;
  return Bytes(TRY(read_frame(framed, buffer)));
}

}  // namespace

TableIndex::TableIndex(Comparator comparator, Cache& block_cache)
    : CacheItem(1), comparator_(comparator), block_cache_(block_cache) {}

TableIndex::~TableIndex() {
  for (CacheSlot<Block>& slot : slots_) block_cache_.erase(slot);
}

Result<std::unique_ptr<TableIndex>> TableIndex::load(const File& klog, uint64_t file_size,
                                                     Comparator comparator, Cache& block_cache) {
  const Footer footer = TRY(read_footer(klog, file_size));
  auto index = std::make_unique<TableIndex>(comparator, block_cache);
  index->footer_ = footer;
  const auto read = [&](Extent extent) { return read_block(klog, extent); };
  const bool has_bloom = footer.has(Footer::kHasBloom) && footer.bloom.size != 0;
  if (has_bloom) index->bloom_ = TRY(Bloom::decode(TRY(read(footer.bloom))));

  const uint64_t data_limit = has_bloom ? footer.bloom.offset : footer.index.offset;
  const auto read_entries = [&](ByteReader& in) { return index->read_entries(in, data_limit); };
  const bool is_tree = footer.has(Footer::kBtreeIndex);
  if (is_tree) {
    TRY(read_btree_index(footer.index, read, read_entries));
  } else {
    const Bytes body = TRY(read(footer.index));
    ByteReader in(body);
    in.sized();  // the smallest key, which the MANIFEST has too
    TRY(read_entries(in));
  }
  // The footer has no checksum. A damaged one must not make the table look empty, nor pass off
  // another block as the filter or the index, which would hide keys.
  if (index->blocks_.empty() != (footer.entries == 0)) return corrupt_table();
  if ((has_bloom || !is_tree) && index->data_end() != data_limit) return corrupt_table();
  index->blocks_.shrink_to_fit();
  index->keys_.shrink_to_fit();

  const size_t count = index->block_count();
  index->entries_per_block_ = footer.entries / std::max<size_t>(count, 1);
  index->slots_ = std::vector<CacheSlot<Block>>(count);
  if (comparator.is_bytewise() && count > 0) {
    const ByteView first = index->separator(0);
    index->prefix_ = first.substr(0, common_prefix_size(first, index->separator(count - 1)));
    index->heads_.resize(count);
    for (size_t block = 0; block < count; ++block) {
      index->heads_[block] = key_head(index->separator(block), index->prefix_.size());
    }
  }
  return index;
}

bool TableIndex::is_of(const SstMeta& meta) const {
  const ByteView last = blocks_.empty() ? ByteView() : separator(block_count() - 1);
  return footer_.entries == meta.entries && footer_.max_seq == meta.max_seq && last == meta.largest;
}

// Data blocks follow one another from the start of the file.
Result<> TableIndex::read_entries(ByteReader& in, uint64_t limit) {
  for (uint64_t count = in.varint(); count > 0; --count) {
    const ByteView key = in.sized();
    const uint64_t seq = in.varint();
    const Extent block{in.varint(), in.varint()};
    if (!in.ok() || block.offset != data_end() || block.size == 0 || !block.ends_by(limit)) {
      return corrupt_table();
    }
    blocks_.push_back({keys_.size(), key.size(), seq, block});
    keys_.append(key);
  }
  return in.ok() ? Result<>() : corrupt_table();
}

size_t TableIndex::lower_bound(ByteView key, uint64_t seq) const {
  return KeyHeads{prefix_, heads_}.candidates(key, block_count()).search([&](size_t block) {
    return comparator_.compare(separator(block), blocks_[block].seq, key, seq) < 0;
  });
}

}  // namespace kelbrant::rivize
