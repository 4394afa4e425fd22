#include "rivize/table/table_index.h"

#include <algorithm>

#include "rivize/common/byte_reader.h"
#include "rivize/table/key_heads.h"

namespace kelbrant::rivize {
namespace {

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
  if (file_size < Footer::kSize) return corrupt_table();
  const uint64_t footer_offset = file_size - Footer::kSize;
  Bytes stored(Footer::kSize, '\0');
  TRY(klog.read_exact_at(footer_offset, stored));
  const Footer footer = TRY(Footer::decode(stored));
  if (!footer.index.ends_by(footer_offset) || !footer.bloom.ends_by(footer.index.offset)) {
    return corrupt_table();
  }

  auto index = std::make_unique<TableIndex>(comparator, block_cache);
  uint64_t data_end = footer.index.offset;
  if (footer.bloom.size != 0) {
    index->bloom_ = TRY(Bloom::decode(TRY(read_block(klog, footer.bloom))));
    data_end = footer.bloom.offset;
  }
  TRY(index->read_records(TRY(read_block(klog, footer.index)), data_end));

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

// The footer has no checksum. So the data blocks must fill the file from its start up to the filter
// or the index: else a damaged footer could pass off another block as either, and hide keys.
Result<> TableIndex::read_records(ByteView records, uint64_t data_end) {
  ByteReader in(records);
  uint64_t offset = 0;
  while (!in.rest().empty()) {
    const ByteView key = in.sized();
    const uint64_t seq = in.varint();
    const Extent block{offset, in.varint()};
    if (!in.ok() || block.size == 0 || !block.ends_by(data_end)) return corrupt_table();
    offset = block.end();
    blocks_.push_back({keys_.size(), key.size(), seq, block});
    keys_.append(key);
  }
  if (offset != data_end) return corrupt_table();
  blocks_.shrink_to_fit();
  keys_.shrink_to_fit();
  return {};
}

size_t TableIndex::lower_bound(ByteView key, uint64_t seq) const {
  return KeyHeads{prefix_, heads_}.candidates(key, block_count()).search([&](size_t block) {
    return comparator_.compare(separator(block), blocks_[block].seq, key, seq) < 0;
  });
}

}  // namespace kelbrant::rivize
