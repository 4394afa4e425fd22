#include "rivize/common/merge_cursor.h"

namespace kelbrant::rivize {

void MergeCursor::reset(Comparator comparator) {
  comparator_ = comparator;
  forward_ = true;
  sources_.clear();
  heap_.clear();
  failed_ = nullptr;
}

template <typename Move>
void MergeCursor::position(bool forward, Move move) {
  forward_ = forward;
  heap_.clear();
  failed_ = nullptr;
  for (size_t rank = 0; rank < sources_.size(); ++rank) {
    Cursor& cursor = *sources_[rank];
    move(cursor);
    if (cursor.valid()) {
      heap_.push_back({&cursor, rank});
    } else if (cursor.error()) {
      failed_ = &cursor;
      heap_.clear();
      return;
    }
  }
  for (size_t at = heap_.size() / 2; at-- > 0;) sift_down(at);
}

void MergeCursor::seek(ByteView key, uint64_t seq) {
  using enum Cursor::SeekStep;
  for (Cursor* cursor : sources_) cursor->seek_step(kFindBlock, key, seq);
  for (Cursor* cursor : sources_) cursor->seek_step(kFindEntries, key, seq);
  position(true, [&](Cursor& cursor) { cursor.seek_step(kArrive, key, seq); });
}

void MergeCursor::seek_to_first() {
  position(true, [](Cursor& cursor) { cursor.seek_to_first(); });
}

void MergeCursor::seek_for_prev(ByteView key, uint64_t seq) {
  position(false, [&](Cursor& cursor) { cursor.seek_for_prev(key, seq); });
}

void MergeCursor::seek_before(ByteView key) {
  position(false, [&](Cursor& cursor) {
    cursor.seek_for_prev(key, kMaxSeq);
    while (cursor.valid() && comparator_.equal(cursor.entry().key, key)) cursor.prev();
  });
}

void MergeCursor::seek_to_last() {
  position(false, [](Cursor& cursor) { cursor.seek_to_last(); });
}

Result<> MergeCursor::status() const {
  if (failed_ != nullptr) return fail(*failed_->error());
  return {};
}

inline bool MergeCursor::goes_first(const Source& a, const Source& b) const {
  const Entry& left = a.cursor->entry();
  const Entry& right = b.cursor->entry();
  const int order = comparator_.compare(left.key, left.seq, right.key, right.seq);
  return (order != 0 ? order < 0 : a.rank < b.rank) == forward_;
}

void MergeCursor::sift_down(size_t at) {
  const size_t size = heap_.size();
  const Source sinking = heap_[at];
  for (size_t child = 2 * at + 1; child < size; child = 2 * at + 1) {
    if (child + 1 < size && goes_first(heap_[child + 1], heap_[child])) ++child;
    if (!goes_first(heap_[child], sinking)) break;
    heap_[at] = heap_[child];
    at = child;
  }
  heap_[at] = sinking;
}

void MergeCursor::drop_top() {
  if (top().error()) {
    failed_ = &top();
    heap_.clear();
    return;
  }
  heap_.front() = heap_.back();
  heap_.pop_back();
  if (!heap_.empty()) sift_down(0);
}

}  // namespace kelbrant::rivize
