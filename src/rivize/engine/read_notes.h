// What one thread has read from a database, whatever transactions it has used (`DB::ReadLog`).

#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "rivize/common/record.h"
#include "rivize/engine/column_family.h"
#include "rivize/engine/view.h"
#include "rivize/iterator.h"

namespace kelbrant::rivize {

struct DbInner;

class ReadNotes {
 public:
  explicit ReadNotes(const DbInner& db) : db_(&db) {}

  bool is_of(const DbInner* db) const { return db == db_; }

  // `hash` is that of `hashed_key`, and `seq` the sequence at which the reader sees the database.
  void add_key(const ColumnFamily& family, uint64_t hash, uint64_t seq) {
    keys_.emplace_back(family.slot, hash);
    since_ = std::min(since_, seq);
  }
  void add_range(const ColumnFamily& family, const Bound& lower, const Bound& upper, uint64_t seq);

  // To be called once, before `still_hold`. The more was read, the longer it takes; `still_hold`
  // does not, as others may wait for it.
  void close();

  // Whether nothing of that was written since, according to the current view.
  bool still_hold(const View& view) const;

 private:
  struct Range {
    // Of ranges of one family.
    bool begins_before(const Range& other) const;
    bool begins_by(ByteView key) const;
    bool goes_on_to(ByteView key) const;
    bool reaches(const Range& next) const;  // no key lies between them

    size_t slot;
    Comparator comparator;
    Bound::Kind lower_kind;
    Bound::Kind upper_kind;
    Bytes lower;
    Bytes upper;
  };

  bool has_range_with(size_t slot, ByteView key) const;

  const DbInner* db_;
  uint64_t since_ = kMaxSeq;
  std::vector<std::pair<size_t, uint64_t>> keys_;  // the families' slots, and hashes
  std::vector<Range> ranges_;                      // once closed, ascending and apart
};

// Those that this thread is adding to, if it does.
inline thread_local ReadNotes* read_notes = nullptr;

}  // namespace kelbrant::rivize
