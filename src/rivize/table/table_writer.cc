#include "rivize/table/table_writer.h"

#include <algorithm>
#include <vector>

#include "base/hash/hash.h"
#include "rivize/common/byte_reader.h"
#include "rivize/common/prefix_rules.h"
#include "rivize/table/bloom.h"
#include "rivize/table/btree_index.h"
#include "rivize/table/format.h"
#include "rivize/table/key_heads.h"

namespace kelbrant::rivize {
namespace {

constexpr size_t kBlockSize = 4096;
constexpr size_t kRestartInterval = 8;
constexpr size_t kWriteBufferSize = 256 << 10;
constexpr uint64_t kWritebackStep = 4 << 20;
constexpr uint64_t kDefaultSpillThreshold = 512;

// A new file, written from start to end in large pieces.
class Appender {
 public:
  Result<> create(TableStore& store, const std::string& path) {
    file_ = TRY(store.open_file(*store.home().file_system, path, OpenMode::kReplace));
    return {};
  }

  bool is_open() const { return file_ != nullptr; }
  uint64_t size() const { return written_ + buffer_.size(); }

  // Append here, then call `drain`.
  Bytes& buffer() { return buffer_; }
  Result<> drain() { return buffer_.size() < kWriteBufferSize ? Result<>() : write_out(); }

  Result<> finish() {
    TRY(write_out());
    TRY(file_->sync());
    TRY(file_->close());
    return {};
  }

 private:
  Result<> write_out() {
    TRY(file_->write_at(written_, buffer_));
    written_ += buffer_.size();
    buffer_.clear();
    // Starts the write-back early: one large sync at the end would delay the syncs of commits.
    if (written_ - written_back_ >= kWritebackStep) {
      file_->start_writeback(written_back_, written_ - written_back_);
      written_back_ = written_;
    }
    return {};
  }

  std::unique_ptr<File> file_;
  Bytes buffer_;
  uint64_t written_ = 0;
  uint64_t written_back_ = 0;
};

// Replaces a block's last key with a short one that still lies before the next block.
void shorten(IndexEntry& entry, ByteView next_key) {
  Bytes& key = entry.separator;
  const size_t at = common_prefix_size(key, next_key);
  if (at == key.size() || at == next_key.size()) return;
  const int raised = static_cast<uint8_t>(key[at]) + 1;
  const int limit = static_cast<uint8_t>(next_key[at]);
  if (raised < limit || (raised == limit && at + 1 < next_key.size())) {
    key.resize(at + 1);
    key[at] = static_cast<char>(raised);
    entry.seq = 0;
  }
}

Compression compression_of_level(const ColumnFamilyConfig& config, size_t level) {
  const std::vector<Compression>& levels = config.compression_per_level;
  return levels.empty() ? config.compression : levels[std::min(level, levels.size() - 1)];
}

}  // namespace

class TableWriter::Impl {
 public:
  Impl(const TableSpace& space, uint64_t id, uint32_t level)
      : space_(space),
        config_(space.config),
        files_(*space.store->home().file_system, space.dir(), id),
        level_compression_(compression_of_level(config_, level)),
        spill_threshold_(config_.vlog_threshold ? config_.vlog_threshold : kDefaultSpillThreshold),
        meta_{.id = id, .level = level} {}

  ~Impl() {
    if (!finished_) files_.remove();
  }

  Result<> create() { return klog_.create(*space_.store, files_.klog); }

  Result<> add(const RecordRef& record, uint64_t kept_for) {
    const CompressionRule* const rule = matching_rule(config_.compression_rules, record.key);
    const Compression compression = rule != nullptr ? rule->compression : level_compression_;
    if (compression != block_compression_) TRY(flush_block());
    if (block_entries_ == 0) start_block(record.key, compression);
    if (block_entries_++ % kRestartInterval == 0) append_le<uint32_t>(restarts_, block_.size());

    if (record.value.size() < spill_threshold_ || record.tombstone) {
      append_record(block_, record);
    } else {
      append_spilled_record(block_, record, TRY(spill(record.value, compression)));
    }
    note(record);
    const uint64_t size = record.key.size() + record.value.size();
    size_ += size;
    if (kept_for != Readers::kFuture) kept_for_[kept_for] += size;
    return block_.size() < kBlockSize ? Result<>() : flush_block();
  }

  Result<TableRef> finish(std::optional<uint64_t> created_ns,
                          std::optional<std::string> partition) {
    TRY(flush_block());
    Footer footer{.entries = meta_.entries,
                  .max_seq = meta_.max_seq,
                  .flags = Footer::kHasRestarts | Footer::kFullValueHeaders};
    if (config_.bloom_enabled) {
      footer.flags |= Footer::kHasBloom;
      footer.bloom = TRY(write_bloom());
    }
    if (config_.btree_index) footer.flags |= Footer::kBtreeIndex;
    footer.index = TRY(write_index());
    footer.append_to(klog_.buffer());

    TRY(klog_.finish());
    if (vlog_.is_open()) TRY(vlog_.finish());
    TRY(files_.file_system.sync_dir(space_.dir()));

    meta_.klog_bytes = klog_.size();
    meta_.vlog_bytes = vlog_.size();
    meta_.created_ns = created_ns;
    meta_.partition = std::move(partition);
    finished_ = true;
    const double compression = meta_.bytes() / static_cast<double>(std::max<uint64_t>(size_, 1));
    for (auto& [reader, size] : kept_for_) size = static_cast<uint64_t>(size * compression);
    return std::make_shared<const Table>(space_, std::move(meta_), std::move(kept_for_));
  }

 private:
  void start_block(ByteView first_key, Compression compression) {
    block_compression_ = compression;
    if (index_.empty()) {
      meta_.smallest = first_key;
    } else if (space_.comparator.is_bytewise()) {
      shorten(index_.back(), first_key);
    }
  }

  void note(const RecordRef& record) {
    if (config_.bloom_enabled) {
      const uint64_t hash = xxh3(record.key);
      if (hashes_.empty() || hashes_.back() != hash) hashes_.push_back(hash);
    }
    ++meta_.entries;
    meta_.tombstones += record.tombstone;
    meta_.max_seq = std::max(meta_.max_seq, record.seq);
    meta_.largest = record.key;
    last_seq_ = record.seq;
  }

  // Returns the value's offset in the value log.
  Result<uint64_t> spill(ByteView value, Compression compression) {
    if (!vlog_.is_open()) TRY(vlog_.create(*space_.store, files_.vlog));
    const uint64_t offset = vlog_.size();
    TRY(append_value_record(vlog_.buffer(), compression, value, scratch_));
    TRY(vlog_.drain());
    return offset;
  }

  Result<> flush_block() {
    if (block_entries_ == 0) return {};
    block_.append(restarts_);
    append_le<uint32_t>(block_, restarts_.size() / sizeof(uint32_t));
    const Extent extent = TRY(write_block(block_, block_compression_));
    index_.push_back({meta_.largest, last_seq_, extent});
    block_.clear();
    restarts_.clear();
    block_entries_ = 0;
    return {};
  }

  Result<Extent> write_block(ByteView body, Compression compression = Compression::kNone) {
    const uint64_t offset = klog_.size();
    TRY(append_frame(klog_.buffer(), compression, body, scratch_));
    TRY(klog_.drain());
    return Extent{offset, klog_.size() - offset};
  }

  // Sized only now, when the number of keys is known.
  Result<Extent> write_bloom() {
    Bloom bloom(hashes_.size(), config_.bloom_fp_rate);
    for (const uint64_t hash : hashes_) bloom.add(hash);
    return write_block(bloom.encode());
  }

  Result<Extent> write_index() {
    if (config_.btree_index) {
      return write_btree_index(meta_.smallest, index_,
                               [this](ByteView node) { return write_block(node); });
    }
    Bytes body;
    append_sized(body, meta_.smallest);
    append_index_entries(body, index_);
    return write_block(body);
  }

  const TableSpace& space_;
  const ColumnFamilyConfig& config_;
  const TableFiles files_;
  const Compression level_compression_;
  const uint64_t spill_threshold_;

  SstMeta meta_;
  uint64_t last_seq_ = 0;
  uint64_t size_ = 0;  // of all keys and values
  Table::KeptFor kept_for_;
  bool finished_ = false;

  Appender klog_;
  Appender vlog_;
  Bytes scratch_;

  Bytes block_;
  Bytes restarts_;
  size_t block_entries_ = 0;
  Compression block_compression_ = Compression::kNone;

  std::vector<IndexEntry> index_;
  std::vector<uint64_t> hashes_;  // one for each key
};

TableWriter::TableWriter(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
TableWriter::TableWriter(TableWriter&&) noexcept = default;
TableWriter& TableWriter::operator=(TableWriter&&) noexcept = default;
TableWriter::~TableWriter() = default;

Result<TableWriter> TableWriter::create(const TableSpace& space, uint64_t id, uint32_t level) {
  auto impl = std::make_unique<Impl>(space, id, level);
  TRY(impl->create());
  return TableWriter(std::move(impl));
}

Result<> TableWriter::add(const RecordRef& record, uint64_t kept_for) {
  return impl_->add(record, kept_for);
}

Result<TableRef> TableWriter::finish(std::optional<uint64_t> created_ns,
                                     std::optional<std::string> partition) {
  return impl_->finish(created_ns, std::move(partition));
}

}  // namespace kelbrant::rivize
