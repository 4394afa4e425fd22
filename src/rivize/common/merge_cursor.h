// Walks several cursors as one, in internal order; of two equal versions the one from the cursor
// added first comes first. It runs in one direction at a time: to turn around, seek. As soon as one
// cursor fails the whole merge is invalid, since what it would show without that one is wrong.
//
// It borrows the cursors, and keeps its memory across `reset`, so a reused one does not allocate.

#pragma once

#include <cstdint>
#include <vector>

#include "rivize/common/comparator.h"
#include "rivize/common/cursor.h"

namespace kelbrant::rivize {

class MergeCursor {
 public:
  explicit MergeCursor(Comparator comparator = {}) : comparator_(comparator) {}

  // Forgets all cursors.
  void reset(Comparator comparator);
  void add(Cursor& cursor) { sources_.push_back(&cursor); }

  // These two set the direction to forward.
  void seek(ByteView key, uint64_t seq);
  void seek_to_first();

  // These three set it to backward. `seek_before` goes to the last entry of a smaller key.
  void seek_for_prev(ByteView key, uint64_t seq);
  void seek_before(ByteView key);
  void seek_to_last();

  bool is_forward() const { return forward_; }

  // One step in the current direction; needs a valid merge.
  void advance() {
    Cursor& cursor = top();
    forward_ ? cursor.next() : cursor.prev();
    if (!cursor.valid()) [[unlikely]] {
      drop_top();
    } else if (heap_.size() > 1) {
      sift_down(0);
    }
  }

  bool valid() const { return !heap_.empty(); }

  // The cursor that stands on the current entry; needs a valid merge.
  Cursor& top() const { return *heap_.front().cursor; }

  // The error that made the merge invalid; none if it only reached the end.
  Result<> status() const;

 private:
  struct Source {
    Cursor* cursor;
    size_t rank;  // the position in `sources_`
  };

  template <typename Move>
  void position(bool forward, Move move);
  bool goes_first(const Source& a, const Source& b) const;
  void sift_down(size_t at);
  void drop_top();

  Comparator comparator_;
  bool forward_ = true;
  std::vector<Cursor*> sources_;
  std::vector<Source> heap_;  // the valid sources
  const Cursor* failed_ = nullptr;
};

}  // namespace kelbrant::rivize
