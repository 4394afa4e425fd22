#include "rivize/table/table_index.h"

#include <algorithm>

#include "rivize/common/byte_reader.h"
#include "rivize/table/key_heads.h"

namespace kelbrant::rivize {

// Checks every number in the file against the file's size before it uses it.
class TableIndex::Loader {
 public:
  Loader(const File& file, uint64_t file_size, TableIndex& index)
      : file_(file), unread_(file_size), index_(index) {}

  Result<> load() {
    if (unread_ < Footer::kSize) return corrupt_table();
    const uint64_t footer_offset = unread_ - Footer::kSize;
    const Footer footer = TRY(Footer::decode(TRY(read({footer_offset, Footer::kSize}))));
    if (!footer.index.ends_by(footer_offset)) return corrupt_table();
    data_limit_ = footer.index.offset;

    const bool has_bloom = (footer.flags & Footer::kHasBloom) && footer.bloom.size != 0;
    if (has_bloom) {
      if (!footer.bloom.ends_by(footer.index.offset)) return corrupt_table();
      index_.bloom_ = TRY(Bloom::decode(TRY(read_block(footer.bloom))));
      data_limit_ = footer.bloom.offset;
    }
    TRY(footer.flags & Footer::kBtreeIndex ? walk_node(footer.index, 0) : read_flat(footer.index));
    // The footer has no checksum. A damaged one must not make the table look empty, nor pass off
    // another block as the filter, which would hide keys.
    if (index_.blocks_.empty() != (footer.entries == 0)) return corrupt_table();
    if (has_bloom && footer.bloom.offset != data_end_) return corrupt_table();
    index_.entries_per_block_ = footer.entries / std::max<size_t>(index_.blocks_.size(), 1);
    return {};
  }

 private:
  // With 256 children a node, no file needs half as many levels.
  static constexpr int kMaxDepth = 16;

  // Reads no more than the file's size in all. So a damaged tree that shares nodes comes to an end.
  Result<Bytes> read(Extent extent) {
    if (extent.size > unread_) return corrupt_table();
    unread_ -= extent.size;
    Bytes bytes(extent.size, '\0');
    TRY(file_.read_exact_at(extent.offset, bytes));
    return bytes;
  }

  Result<Bytes> read_block(Extent extent) {
    const Bytes framed = TRY(read(extent));
    Bytes buffer;
    return Bytes(TRY(read_frame(framed, buffer)));
  }

  Result<> read_flat(Extent extent) {
    const Bytes body = TRY(read_block(extent));
    ByteReader in(body);
    in.sized();  // the smallest key, which the MANIFEST has too
    return read_records(in);
  }

  Result<> walk_node(Extent extent, int depth) {
    if (depth > kMaxDepth) return corrupt_table();
    const Bytes body = TRY(read_block(extent));
    ByteReader in(body);
    const auto type = in.fixed<uint8_t>();
    if (depth == 0) in.sized();  // the smallest key
    if (type == kLeafNode) return read_records(in);

    for (uint64_t count = in.varint(); count > 0; --count) {
      in.sized();  // the child's last key
      const Extent child{in.varint(), in.varint()};
      if (!in.ok() || !child.ends_by(extent.offset)) return corrupt_table();
      TRY(walk_node(child, depth + 1));
    }
    if (!in.ok()) return corrupt_table();
    return {};
  }

  Result<> read_records(ByteReader& in) {
    for (uint64_t count = in.varint(); count > 0; --count) {
      const ByteView key = in.sized();
      const uint64_t seq = in.varint();
      const Extent block{in.varint(), in.varint()};
      // Data blocks follow one another from the start of the file.
      if (!in.ok() || block.offset != data_end_ || block.size == 0 || !block.ends_by(data_limit_)) {
        return corrupt_table();
      }
      data_end_ = block.end();
      index_.blocks_.push_back({index_.keys_.size(), key.size(), seq, block});
      index_.keys_.append(key);
    }
    if (!in.ok()) return corrupt_table();
    return {};
  }

  const File& file_;
  uint64_t unread_;
  TableIndex& index_;
  uint64_t data_end_ = 0;
  uint64_t data_limit_ = 0;
};

TableIndex::TableIndex(Comparator comparator, Cache& block_cache)
    : CacheItem(1), comparator_(comparator), block_cache_(block_cache) {}

TableIndex::~TableIndex() {
  for (CacheSlot<Block>& slot : slots_) block_cache_.erase(slot);
}

Result<std::unique_ptr<TableIndex>> TableIndex::load(const File& klog, uint64_t file_size,
                                                     Comparator comparator, Cache& block_cache) {
  auto index = std::make_unique<TableIndex>(comparator, block_cache);
  TRY(Loader(klog, file_size, *index).load());
  index->blocks_.shrink_to_fit();
  index->keys_.shrink_to_fit();

  const size_t count = index->block_count();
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

size_t TableIndex::lower_bound(ByteView key, uint64_t seq) const {
  return KeyHeads{prefix_, heads_}.candidates(key, block_count()).search([&](size_t block) {
    return comparator_.compare(separator(block), blocks_[block].seq, key, seq) < 0;
  });
}

}  // namespace kelbrant::rivize
