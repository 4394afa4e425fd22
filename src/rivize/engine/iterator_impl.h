// Implements `Iterator`: merges the sources of one family, and shows of each key the newest version
// at its sequence, unless that is a tombstone or has expired.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rivize/common/merge_cursor.h"
#include "rivize/engine/view.h"
#include "rivize/iterator.h"
#include "rivize/levels/run_cursor.h"
#include "rivize/memtable/memtable.h"

namespace kelbrant::rivize {

// What an iterator reads. It keeps all of it alive, so it needs no registered snapshot.
struct ReadSources {
  std::shared_ptr<const FamilyView> committed;
  uint64_t read_seq = 0;
  std::shared_ptr<const Memtable> own_writes;  // or null; later writes stay hidden
  int64_t now_ns = 0;
};

class Iterator::Impl {
 public:
  void open(ReadSources sources, Bound lower, Bound upper);
  void reset();

  void seek(ByteView target);
  void seek_for_prev(ByteView target);
  void seek_to_first();
  void seek_to_last();
  void next();
  void prev();

 private:
  friend class Iterator;

  void merge_sources(const Bound& lower, const Bound& upper);
  void add_tables_beyond_bounds();
  bool is_below_lower(ByteView key) const;
  bool is_above_upper(ByteView key) const;
  bool is_live(const Entry& entry) const;
  Result<ByteView> top_value() { return skips_values_ ? ByteView() : merge_.top().value(); }

  // These move `merge_` on to the nearest visible key.
  void settle_forward(bool pass_current_key);
  void settle_backward();
  Result<bool> take_key_backward();
  void stop(const Result<>& status);

  ReadSources sources_;
  Comparator comparator_;
  Bound lower_;
  Bound upper_;
  Bytes lower_key_;
  Bytes upper_key_;
  bool has_all_tables_ = false;
  bool skips_values_ = false;

  std::vector<MemtableCursor> memtable_cursors_;
  LevelCursors table_cursors_;
  MergeCursor merge_;

  // Going forward the merge stands on the current entry, and the value is read in place. Going
  // backward it has already left the key, so the value is a copy.
  bool valid_ = false;
  Bytes key_;
  ByteView value_;
  Bytes value_copy_;
  std::optional<Error> error_;
};

}  // namespace kelbrant::rivize
