#include "rivize/engine/write_buffer.h"

#include <algorithm>
#include <utility>

#include "rivize/engine/spares.h"

namespace kelbrant::rivize {
namespace {

constexpr uint64_t kDefaultWriteBuffer = 64 << 20;
constexpr size_t kKeptStagingBytes = 4 << 20;

// What a record is taken to occupy in a memtable beyond its key and value.
constexpr uint64_t kRecordCharge = 64;

}  // namespace

FamiliesById::FamiliesById(std::span<ColumnFamily* const> families) {
  for (ColumnFamily* family : families) families_[family->id] = family;
}

ColumnFamily* FamiliesById::take_id(RecordRef& record) const {
  if (record.key.size() < kFamilyIdSize) return nullptr;
  const auto family = families_.find(load_be<uint64_t>(record.key.data()));
  record.key.remove_prefix(kFamilyIdSize);
  return family == families_.end() ? nullptr : family->second;
}

WriteBuffer::WriteBuffer(LogContext& context, const Options& options)
    : unified_(true),
      write_buffer_size_(options.unified_write_buffer != 0 ? options.unified_write_buffer
                                                           : kDefaultWriteBuffer),
      max_unflushed_(std::max<uint64_t>(options.max_unified_immutables, 1)),
      wal_(context, WalName::unified(options.path), options.unified_sync_mode,
           options.unified_sync_interval) {}

WriteBuffer::WriteBuffer(LogContext& context, const TableSpace& space)
    : unified_(false),
      write_buffer_size_(std::max<uint64_t>(space.config.write_buffer_size, 1)),
      max_unflushed_(std::max<uint64_t>(space.config.max_immutable_memtables, 1)),
      wal_(context, WalName::of_family(space.dir()), space.config.sync_mode,
           space.config.sync_interval) {}

void WriteBuffer::stage(std::span<const FamilyRecord> writes, uint64_t first_seq) {
  FrameBuilder frame(staged_);
  for (size_t index = 0; index < writes.size(); ++index) {
    const ColumnFamily& family = *writes[index].family;
    if (family.buffer.get() != this) continue;
    RecordRef record = writes[index].record;
    record.seq = first_seq + index;
    char id[kFamilyIdSize];
    store_be(id, family.id);
    frame.add(record, {id, unified_ ? kFamilyIdSize : 0});
  }
  frame.finish();
}

void WriteBuffer::clear_staged() { clear_for_reuse(staged_, kKeptStagingBytes); }

void WriteBuffer::insert(ColumnFamily& family, const RecordRef& record, uint64_t hash,
                         PutBatch& batch, const std::optional<Memtable::Place>& place) {
  if (family.active->empty() && std::ranges::count(written_, &family) == 0) {
    written_.push_back(&family);
    family.active->draw_from(memory_);
  }
  batch.add(*family.active, record, hash, place);
  buffered_bytes_ +=
      (unified_ ? kFamilyIdSize : 0) + record.key.size() + record.value.size() + kRecordCharge;
}

Result<Generation> WriteBuffer::rotate(CurrentView& view) {
  Generation generation{.buffer = this, .logs = TRY(wal_.rotate())};
  view.update([&](View& families) {
    for (ColumnFamily* family : written_) {
      auto fresh = std::make_shared<Memtable>(family->comparator());
      auto& memtables = families[family->slot].memtables;
      memtables.insert(memtables.begin(), fresh);
      generation.memtables.push_back({family, std::exchange(family->active, std::move(fresh))});
    }
  });
  written_.clear();
  memory_ = std::make_shared<Arena>();
  buffered_bytes_ = 0;
  ++unflushed_;
  return generation;
}

}  // namespace kelbrant::rivize
