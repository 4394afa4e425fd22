#include "rivize/levels/run_cursor.h"

#include <algorithm>
#include <limits>

#include "rivize/table/block.h"
#include "rivize/table/table_index.h"

namespace kelbrant::rivize {
namespace {

constexpr size_t kAllBlocks = std::numeric_limits<size_t>::max();
constexpr size_t kPrefetchedBytes = 1024;  // most scans are short

// A closed cursor may wait in a pool for long, so it keeps only a buffer of ordinary size.
void trim(Bytes& buffer) {
  constexpr size_t kMaxKept = 16 << 10;
  buffer.clear();
  if (buffer.capacity() > kMaxKept) buffer.shrink_to_fit();
}

}  // namespace

void RunCursor::open(Run run, Comparator comparator, Reading reading) {
  if (!run_.empty()) close();
  run_ = run;
  comparator_ = comparator;
  reading_ = reading;
}

void RunCursor::close() {
  run_ = {};
  valid_ = false;
  error_.reset();
  index_ = nullptr;
  block_ = nullptr;
  block_hold_.pin.release();
  block_hold_.owned.reset();
  index_pin_.release();
  trim(klog_window_.bytes);
  trim(vlog_window_.bytes);
  trim(value_);
}

void RunCursor::seek(ByteView key, uint64_t seq) {
  find_block(key, seq);
  find_entries(key);
  arrive(key, seq);
}

void RunCursor::seek_step(SeekStep step, ByteView key, uint64_t seq) {
  switch (step) {
    case SeekStep::kFindBlock:
      return find_block(key, seq);
    case SeekStep::kFindEntries:
      return find_entries(key);
    case SeekStep::kArrive:
      return arrive(key, seq);
  }
}

void RunCursor::find_block(ByteView key, uint64_t seq) {
  valid_ = false;
  sought_block_.reset();
  skipping_ = block_ != nullptr;
  const size_t first = run_.size() - narrow(run_, comparator_, Bound::included(key), {}).size();
  // In older databases the versions of one key can go on in the next table.
  for (size_t table = first; table < run_.size() && enter_table(table); ++table) {
    const size_t block = index_->lower_bound(key, seq);
    if (block == index_->block_count()) continue;
    sought_block_ = block;
    if (block_ != nullptr && block == block_number_) return;
    index_->prefetch(block);
    // A caller that seeks from one block to the next will need the one after it too.
    if (block_ != nullptr && block == block_number_ + 1) index_->prefetch(block + 1);
    return;
  }
}

void RunCursor::find_entries(ByteView key) {
  if (sought_block_ && !enter_block(*sought_block_)) sought_block_.reset();
  if (sought_block_) candidates_ = block_->candidates(key);
}

void RunCursor::arrive(ByteView key, uint64_t seq) {
  if (!sought_block_) return;
  const size_t position = block_->lower_bound(key, seq, candidates_);
  if (position < block_->size()) {
    if (!skipping_) block_->prefetch_entries(position, kPrefetchedBytes);
    return stand_on(position);
  }
  // Newer versions of the key may still follow, where a table was cut between them.
  first_from(table_number_, block_number_ + 1);
  while (valid_ && comparator_.compare(entry_.key, entry_.seq, key, seq) < 0) next();
}

void RunCursor::seek_for_prev(ByteView key, uint64_t seq) {
  seek(key, seq);
  if (!valid_) return seek_to_last();
  if (comparator_.compare(entry_.key, entry_.seq, key, seq) > 0) prev();
}

void RunCursor::seek_to_first() { first_from(0, 0); }

void RunCursor::seek_to_last() {
  if (!run_.empty()) last_before(run_.size() - 1, kAllBlocks);
}

void RunCursor::next() {
  if (position_ + 1 < block_->size()) [[likely]] {
    return stand_on(position_ + 1);
  }
  first_from(table_number_, block_number_ + 1);
}

void RunCursor::prev() {
  if (position_ > 0) [[likely]] {
    return stand_on(position_ - 1);
  }
  last_before(table_number_, block_number_);
}

void RunCursor::first_from(size_t table, size_t block) {
  valid_ = false;
  for (; table < run_.size() && enter_table(table); ++table, block = 0) {
    if (block >= index_->block_count()) continue;
    index_->prefetch(block);
    if (!enter_block(block)) return;
    block_->prefetch_entries(0, kPrefetchedBytes);
    return stand_on(0);
  }
}

void RunCursor::last_before(size_t table, size_t block) {
  valid_ = false;
  for (size_t left = table + 1; left > 0 && enter_table(left - 1); --left, block = kAllBlocks) {
    block = std::min(block, index_->block_count());
    if (block == 0) continue;
    if (enter_block(block - 1)) stand_on(block_->size() - 1);
    return;
  }
}

inline void RunCursor::stand_on(size_t position) {
  position_ = position;
  block_->read(position, entry_);
  valid_ = true;
}

bool RunCursor::enter_table(size_t number) {
  if (error_) return false;
  if (index_ != nullptr && number == table_number_) return true;
  block_ = nullptr;
  klog_window_.bytes.clear();
  vlog_window_.bytes.clear();
  auto index = run_[number]->index(index_pin_);
  if (!index) return stop(std::move(index).error());
  index_ = *index;
  table_number_ = number;
  return true;
}

bool RunCursor::enter_block(size_t number) {
  if (block_ != nullptr && number == block_number_) return true;
  const Table& table = *run_[table_number_];
  auto block = reading_ == Reading::kCached
                   ? table.block(*index_, number, klog_window_, block_hold_)
                   : table.uncached_block(*index_, number, klog_window_, block_hold_);
  if (!block) return stop(std::move(block).error());
  block_ = *block;
  block_number_ = number;
  return true;
}

bool RunCursor::stop(Error error) {
  error_ = std::move(error);
  return false;
}

Result<ByteView> RunCursor::read_spilled_value() {
  TRY(run_[table_number_]->read_value(*index_, entry_, vlog_window_, value_));
  return ByteView(value_);
}

void LevelCursors::open(const Levels& levels, const Bound& lower, const Bound& upper,
                        MergeCursor& merge) {
  close();
  if (cursors_.size() < levels.runs().size()) cursors_.resize(levels.runs().size());
  for (const Run whole : levels.runs()) {
    const Run run = narrow(whole, levels.comparator(), lower, upper);
    if (run.empty()) continue;
    RunCursor& cursor = cursors_[open_count_++];
    cursor.open(run, levels.comparator());
    merge.add(cursor);
  }
}

void LevelCursors::close() {
  while (open_count_ > 0) cursors_[--open_count_].close();
}

}  // namespace kelbrant::rivize
