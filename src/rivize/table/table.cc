#include "rivize/table/table.h"

#include <algorithm>
#include <utility>

#include "rivize/common/descriptors.h"
#include "rivize/table/block.h"
#include "rivize/table/table_index.h"

namespace kelbrant::rivize {
namespace {

constexpr uint64_t kMaxReadAhead = 256 << 10;

TableFiles locate(const TableSpace& space, const SstMeta& meta) {
  const Tier& tier = space.store->resolve(meta.tier);
  return {*tier.file_system, tier.family_dir(space.family), meta.id};
}

}  // namespace

struct Table::OpenFile final : CacheItem {
  OpenFile(std::unique_ptr<File> file, uint64_t size)
      : CacheItem(1), file(std::move(file)), size(size) {}

  const std::unique_ptr<File> file;
  const uint64_t size;
};

Table::Table(const TableSpace& space, SstMeta meta, KeptFor kept_for)
    : store_(space.store),
      comparator_(space.comparator),
      meta_(std::move(meta)),
      kept_for_(std::move(kept_for)),
      files_(locate(space, meta_)) {}

Table::~Table() {
  store_->indexes_.erase(index_);
  store_->files_.erase(klog_.descriptor);
  store_->files_.erase(vlog_.descriptor);
  // A descriptor that was evicted but not yet closed would keep the disk space.
  store_->files_.collect();
  if (discarded_) store_->remove_if_scheduled(files_);
}

void Table::discard() const {
  store_->schedule_removal(files_);
  discarded_ = true;
}

Result<std::optional<KeyVersion>> Table::get(const LookupKey& key, uint64_t snapshot,
                                             uint64_t above, Bytes* value) const {
  Pin index_pin;
  const TableIndex& index = *TRY(this->index(index_pin));
  if (comparator_.is_hashable() && !index.bloom().may_contain(key.key, key.hash)) {
    return std::nullopt;
  }
  const size_t number = index.lower_bound(key.key, snapshot);
  if (number == index.block_count()) return std::nullopt;
  index.prefetch(number);

  BlockHold hold;
  ReadWindow klog_window;
  const Block& block = *TRY(this->block(index, number, klog_window, hold));
  const size_t position = block.lower_bound(key.key, snapshot, block.candidates(key.key));
  if (position == block.size()) return std::nullopt;
  Entry entry;
  block.read(position, entry);
  if (entry.seq <= above || !comparator_.equal(entry.key, key.key)) return std::nullopt;

  if (value != nullptr && !entry.tombstone) {
    if (entry.spilled) {
      ReadWindow vlog_window;
      TRY(read_value(index, entry, vlog_window, *value));
    } else {
      value->assign(entry.value);
    }
  }
  return KeyVersion{entry.seq, entry.expiry, entry.tombstone};
}

void Table::Prefetch::step() {
  const Next now = std::exchange(next_, Next::kNothing);
  Pin index_pin;
  const TableIndex* const index = Cache::find(table_->index_, index_pin);
  if (index == nullptr) return;

  if (now == Next::kFilter) {
    index->bloom().prefetch(key_.hash);
    next_ = Next::kHeads;
  } else if (now == Next::kHeads) {
    if (!index->bloom().may_contain(key_.key, key_.hash)) return;
    block_ = index->lower_bound(key_.key, kMaxSeq);
    index->prefetch(block_);
    next_ = Next::kEntries;
  } else if (block_ < index->block_count()) {
    Pin block_pin;
    if (const Block* block = Cache::find(index->slot(block_), block_pin)) {
      block->candidates(key_.key);
    }
  }
}

Result<const TableIndex*> Table::index(Pin& pin) const {
  if (const TableIndex* index = Cache::find(index_, pin)) [[likely]] {
    return index;
  }
  return load_index(pin);
}

Result<const TableIndex*> Table::load_index(Pin& pin) const {
  const MutexLock lock(loading_index_);
  if (const TableIndex* index = Cache::find(index_, pin)) return index;
  ReadWindow unused;
  auto index = TRY(read_soundly(klog_, unused, [&]() -> Result<std::unique_ptr<TableIndex>> {
    Pin file_pin;
    const OpenFile& klog = *TRY(open(klog_, file_pin));
    auto index = TRY(TableIndex::load(*klog.file, klog.size, comparator_, store_->blocks_));
    // A sound file may still be that of another table.
    if (!index->is_of(meta_)) return corrupt_table();
    return index;
  }));
  return store_->indexes_.insert(index_, std::move(index), pin);
}

Result<const Block*> Table::block(const TableIndex& index, size_t number, ReadWindow& window,
                                  BlockHold& hold) const {
  if (const Block* block = Cache::find(index.slot(number), hold.pin)) [[likely]] {
    store_->block_hits_.increment();
    return block;
  }
  if (!store_->caches_blocks_) return uncached_block(index, number, window, hold);
  store_->block_misses_.increment();
  auto block = TRY(load_block(index, number, window));
  return store_->blocks_.insert(index.slot(number), std::move(block), hold.pin);
}

Result<const Block*> Table::uncached_block(const TableIndex& index, size_t number,
                                           ReadWindow& window, BlockHold& hold) const {
  auto block = TRY(load_block(index, number, window));
  const Block* const loaded = block.get();
  hold.owned = std::move(block);
  return loaded;
}

Result<std::unique_ptr<Block>> Table::load_block(const TableIndex& index, size_t number,
                                                 ReadWindow& window) const {
  return read_soundly(klog_, window, [&]() -> Result<std::unique_ptr<Block>> {
    const ByteView framed = TRY(read(klog_, index.extent(number), 0, window));
    Bytes buffer;
    return Block::parse(TRY(read_frame(framed, buffer)), index.has_restarts(), comparator_);
  });
}

Result<> Table::read_value(const TableIndex& index, const Entry& entry, ReadWindow& window,
                           Bytes& value) const {
  const Extent head{load_le<uint64_t>(entry.value.data()),
                    index.has_full_value_headers() ? ValueHeader::kSize : ValueHeader::kOldSize};
  return read_soundly(vlog_, window, [&]() -> Result<> {
    // A value is never stored longer than it is, so the first read fetches all of it.
    const auto header =
        ValueHeader::decode(TRY(read(vlog_, head, entry.value_size, window)), entry.value_size);
    const ByteView stored = TRY(read(vlog_, {head.end(), header.stored_size}, 0, window));
    return header.unpack(stored, entry.value_size, value);
  });
}

// What is not as it was written is read once more from the disk, as the fault may lie in a cache.
// If it stays so, the file is damaged.
template <typename Read>
std::invoke_result_t<Read> Table::read_soundly(Part& part, ReadWindow& window, Read read) const {
  const auto is_damage = [](const auto& result) {
    return !result && (result.error().kind() == Error::Kind::kCorruption ||
                       result.error().kind() == Error::Kind::kIo);
  };
  auto result = read();
  if (!is_damage(result)) [[likely]]
    return result;
  window = {};
  Pin pin;
  if (const auto file = open(part, pin)) (*file)->file->forget_cached();
  result = read();
  if (is_damage(result)) store_->report_damage(part.path, result.error());
  return result;
}

// Returns the extent's bytes in the window. If it has to read them, it reads up to `ahead` more.
Result<ByteView> Table::read(Part& part, Extent extent, uint64_t ahead, ReadWindow& window) const {
  const uint64_t window_end = window.offset + window.bytes.size();
  if (extent.offset >= window.offset && extent.offset <= window_end) {
    if (extent.ends_by(window_end)) {
      return ByteView(window.bytes).substr(extent.offset - window.offset, extent.size);
    }
    ahead = std::max(ahead, std::min<uint64_t>(2 * window.bytes.size(), kMaxReadAhead));
  }

  Pin pin;
  const OpenFile& file = *TRY(open(part, pin));
  if (!extent.ends_by(file.size)) return corrupt_table();
  window.offset = extent.offset;
  window.bytes.resize(extent.size + std::min(ahead, file.size - extent.end()));
  if (const IoResult<> done = file.file->read_exact_at(window.offset, window.bytes); !done) {
    window.bytes.clear();
    return fail(done.error());
  }
  return ByteView(window.bytes).substr(0, extent.size);
}

Result<const Table::OpenFile*> Table::open(Part& part, Pin& pin) const {
  if (const OpenFile* file = Cache::find(part.descriptor, pin)) return file;
  auto opened = store_->open_file(files_.file_system, part.path, OpenMode::kRead);
  if (!opened && is_out_of_descriptors(opened.error())) {
    return fail(Error(Error::Kind::kBusy, opened.error().message()));
  }
  auto file = TRY(std::move(opened));
  const uint64_t size = TRY(file->size());
  if (size != part.size) return corrupt_table();
  return store_->files_.insert(part.descriptor, std::make_unique<OpenFile>(std::move(file), size),
                               pin);
}

}  // namespace kelbrant::rivize
