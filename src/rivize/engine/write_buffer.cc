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

WriteBuffer::WriteBuffer(LogContext& context, const Options& options)
    : write_buffer_size_(options.write_buffer_size != 0 ? options.write_buffer_size
                                                        : kDefaultWriteBuffer),
      max_unflushed_(std::max<uint64_t>(options.max_unflushed, 1)),
      wal_(context, options.path, options.sync_mode, options.sync_interval) {}

void WriteBuffer::stage(std::span<const FamilyRecord> writes, uint64_t first_seq) {
  FrameBuilder frame(staged_);
  for (const FamilyRecord& write : writes) {
    RecordRef record = write.record;
    record.seq = first_seq++;
    char id[kFamilyIdSize];
    store_be(id, write.family->id);
    frame.add(record, {id, kFamilyIdSize});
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
  buffered_bytes_ += kFamilyIdSize + record.key.size() + record.value.size() + kRecordCharge;
}

Result<Generation> WriteBuffer::rotate(CurrentView& view) {
  Generation generation{.logs = TRY(wal_.rotate())};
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
