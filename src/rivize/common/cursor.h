// An internal iterator over one sorted source, a memtable or a run of tables. It shows versions of
// keys, tombstones included, by key and then the newest first. `Iterator` and compaction decide
// which of them are visible. One thread at a time.

#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.h"
#include "rivize/common/record.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

class Cursor {
 public:
  virtual ~Cursor() = default;

  // To the first entry at or after (key, seq), or the last one at or before it.
  virtual void seek(ByteView key, uint64_t seq) = 0;
  virtual void seek_for_prev(ByteView key, uint64_t seq) = 0;
  virtual void seek_to_first() = 0;
  virtual void seek_to_last() = 0;

  // `seek` in steps, to be called in order. Each step prefetches the memory that the next one
  // reads, so that the cache misses of several cursors overlap if they take each step together.
  enum class SeekStep : uint8_t { kFindBlock, kFindEntries, kArrive };
  virtual void seek_step(SeekStep step, ByteView key, uint64_t seq) {
    if (step == SeekStep::kArrive) seek(key, seq);
  }

  // These and the accessors of the entry need a valid cursor.
  virtual void next() = 0;
  virtual void prev() = 0;

  bool valid() const { return valid_; }

  // Its views, and that of `value`, hold until the cursor moves.
  const Entry& entry() const { return entry_; }

  // The entry's value, which may have to be read from a value log.
  Result<ByteView> value() {
    if (entry_.spilled) [[unlikely]] {
      return read_spilled_value();
    }
    return entry_.value;
  }

  // Set if the cursor is invalid because a read failed, not because it reached an end.
  const std::optional<Error>& error() const { return error_; }

 protected:
  Cursor() = default;
  Cursor(Cursor&&) = default;
  Cursor& operator=(Cursor&&) = default;

  virtual Result<ByteView> read_spilled_value() { fatal("only tables spill values"); }

  bool valid_ = false;
  Entry entry_;
  std::optional<Error> error_;
};

}  // namespace kelbrant::rivize
