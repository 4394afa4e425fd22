// Cursors over tables. They borrow the tables: the caller keeps the levels until the cursor is
// closed. Both classes keep their memory when closed, so a reused one does not allocate.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "rivize/common/cursor.h"
#include "rivize/common/merge_cursor.h"
#include "rivize/iterator.h"
#include "rivize/levels/levels.h"
#include "rivize/table/key_heads.h"

namespace kelbrant::rivize {

// Walks a run, with one table open at a time. Once a read has failed it stays invalid.
class RunCursor final : public Cursor {
 public:
  enum class Reading : uint8_t {
    kCached,
    kStreamed,  // once and in order: reads ahead, and does not push others' blocks from the cache
  };

  void open(Run run, Comparator comparator, Reading reading = Reading::kCached);
  void close();

  void seek(ByteView key, uint64_t seq) override;
  void seek_step(SeekStep step, ByteView key, uint64_t seq) override;
  void seek_for_prev(ByteView key, uint64_t seq) override;
  void seek_to_first() override;
  void seek_to_last() override;
  void next() override;
  void prev() override;

 private:
  Result<ByteView> read_spilled_value() override;

  // The steps of a seek.
  void find_block(ByteView key, uint64_t seq);
  void find_entries(ByteView key);
  void arrive(ByteView key, uint64_t seq);

  // These return false when a read failed.
  bool enter_table(size_t number);
  bool enter_block(size_t number);
  bool stop(Error error);

  // To the first entry from this table and block on, or the last one before them.
  void first_from(size_t table, size_t block);
  void last_before(size_t table, size_t block);
  void stand_on(size_t position);

  Run run_;
  Comparator comparator_;
  Reading reading_ = Reading::kCached;

  size_t table_number_ = 0;
  const TableIndex* index_ = nullptr;
  size_t block_number_ = 0;
  const Block* block_ = nullptr;
  size_t position_ = 0;

  // Between the steps of a seek.
  std::optional<size_t> sought_block_;  // none if the run ends before the target, or a read failed
  Candidates candidates_;
  bool skipping_ = false;

  Pin index_pin_;
  BlockHold block_hold_;
  ReadWindow klog_window_;
  ReadWindow vlog_window_;
  Bytes value_;
};

// The cursors that an iterator needs for a set of levels.
class LevelCursors {
 public:
  // Adds cursors over the tables that the bounds touch to `merge`, the newest first. Nothing is
  // read before the first seek. Those of an earlier call must be gone from the merge.
  void open(const Levels& levels, const Bound& lower, const Bound& upper, MergeCursor& merge);
  void close();

 private:
  std::vector<RunCursor> cursors_;
  size_t open_count_ = 0;
};

}  // namespace kelbrant::rivize
