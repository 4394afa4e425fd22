// The memtables of all families, together with the write-ahead log that holds their records.
//
// Where nothing else is said, the caller holds the commit lock, or is still opening the database.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "rivize/engine/column_family.h"
#include "rivize/engine/record_set.h"
#include "rivize/engine/view.h"
#include "rivize/error.h"
#include "rivize/log/wal.h"
#include "rivize/memtable/arena.h"
#include "rivize/options.h"

namespace kelbrant::rivize {

// In the log each key starts with the id of its family.
inline constexpr size_t kFamilyIdSize = sizeof(uint64_t);

// The memtables that one rotation froze, and the log files that hold their records.
struct Generation {
  struct Frozen {
    ColumnFamily* family;
    std::shared_ptr<const Memtable> memtable;
  };

  std::vector<Frozen> memtables;
  std::vector<std::string> logs;  // oldest first
  uint64_t last_seq = 0;          // they hold nothing above it
};

class WriteBuffer {
 public:
  WriteBuffer(LogContext& context, const Options& options);

  Wal& wal() { return wal_; }

  // Builds the frame of a commit, whose first write has `first_seq`.
  void stage(std::span<const FamilyRecord> writes, uint64_t first_seq);
  Result<> write_staged() { return wal_.append(staged_); }
  Result<> defer_staged() { return wal_.defer(staged_); }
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
