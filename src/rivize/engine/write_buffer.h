// Memtables together with the write-ahead log that holds their records. In the unified layout all
// families share one buffer; else each has its own. Nobody else needs to know which it is.
//
// Where nothing else is said, the caller holds the commit lock, or is still opening the database.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "rivize/config.h"
#include "rivize/engine/column_family.h"
#include "rivize/engine/record_set.h"
#include "rivize/engine/view.h"
#include "rivize/error.h"
#include "rivize/log/wal.h"
#include "rivize/memtable/arena.h"
#include "rivize/options.h"

namespace kelbrant::rivize {

// In the unified log each key starts with the id of its family.
inline constexpr size_t kFamilyIdSize = sizeof(uint64_t);

class FamiliesById {
 public:
  explicit FamiliesById(std::span<ColumnFamily* const> families);

  // Takes the id off the record's key. Null if there is no such family.
  ColumnFamily* take_id(RecordRef& record) const;

 private:
  std::unordered_map<uint64_t, ColumnFamily*> families_;
};

// The memtables that one rotation froze, and the log files that hold their records.
struct Generation {
  struct Frozen {
    ColumnFamily* family;
    std::shared_ptr<const Memtable> memtable;
  };

  WriteBuffer* buffer = nullptr;
  std::vector<Frozen> memtables;
  std::vector<std::string> logs;  // oldest first
  uint64_t last_seq = 0;          // they hold nothing above it
};

class WriteBuffer {
 public:
  // The buffer of all families, and that of one.
  WriteBuffer(LogContext& context, const Options& options);
  WriteBuffer(LogContext& context, const TableSpace& space);

  Wal& wal() { return wal_; }

  // Builds a frame of the writes that belong to this buffer; the commit's first has `first_seq`.
  void stage(std::span<const FamilyRecord> writes, uint64_t first_seq);
  // Frames of one family's own log never wait: a kill could lose them but keep newer ones of
  // others.
  Result<> write_staged(bool may_defer) {
    return may_defer && unified_ ? wal_.defer(staged_) : wal_.append(staged_);
  }
  void clear_staged();

  // The record is in its memtable once the batch is finished.
  void insert(ColumnFamily& family, const RecordRef& record, uint64_t hash, PutBatch& batch,
              const std::optional<Memtable::Place>& place = {});

  bool is_full() const { return buffered_bytes_ >= write_buffer_size_; }
  bool needs_flush() const { return !written_.empty() || wal_.earlier_files() > 0; }

  // Starts a new log file and new memtables. After a failure the memtables stay.
  Result<Generation> rotate(CurrentView& view);

  // The rest is for any thread.
  SyncMode sync_mode() const { return wal_.mode(); }

  // Commits wait while too many generations await their flush.
  bool is_backlogged() const { return unflushed_ >= max_unflushed_; }
  uint64_t write_buffer_size() const { return write_buffer_size_; }
  void note_flushed() { --unflushed_; }

 private:
  const bool unified_;
  const uint64_t write_buffer_size_;
  const uint64_t max_unflushed_;
  std::atomic<uint64_t> unflushed_ = 0;

  // Every commit writes these. The members above are read without the lock, so they lie apart.
  alignas(kCacheLine) Wal wal_;
  Bytes staged_;
  std::vector<ColumnFamily*> written_;                         // those whose memtable is not empty
  std::shared_ptr<Arena> memory_ = std::make_shared<Arena>();  // which those memtables share
  uint64_t buffered_bytes_ = 0;
};

}  // namespace kelbrant::rivize
