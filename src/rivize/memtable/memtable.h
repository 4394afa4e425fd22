// The writes of one column family that are not in a table yet. Each key is held once, in a skip
// list for order and a hash index for point reads, with its versions chained behind it, the newest
// first; so a key that is overwritten all the time costs neither a search nor a slower scan.
//
// One thread at a time writes; any number read meanwhile, without a lock. Which versions they see
// is decided by their sequence. Nothing is removed or moved until the memtable goes.

#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>

#include "base/function_ref.h"
#include "rivize/common/comparator.h"
#include "rivize/common/cursor.h"
#include "rivize/common/readers.h"
#include "rivize/common/record.h"
#include "rivize/error.h"
#include "rivize/memtable/arena.h"
#include "rivize/memtable/key_index.h"
#include "rivize/memtable/skip_list.h"

namespace kelbrant::rivize {

class Memtable {
 public:
  // Where a new key belongs in the skip list. Later puts do not invalidate it.
  struct Place {
    const Memtable* memtable;
    SkipList::Path path;
  };

  explicit Memtable(Comparator comparator);

  // For memtables that are filled by one writer and dropped together: see `Arena::draw_from`.
  void draw_from(const std::shared_ptr<Arena>& source);

  // Copies the record, whose sequence is above all others; `hash` is that of `hashed_key`.
  void put(const RecordRef& record, uint64_t hash) { put(record, hash, nullptr); }

  // The key's newest version at or below the sequence.
  std::optional<RecordRef> get(const LookupKey& key, uint64_t seq) const;

  // Does the search of a later put, on any thread. None if the key is there already.
  std::optional<Place> place_for(const LookupKey& key) const;

  // Visits, in internal order, the versions that one of the readers can see. `kept_for` is the
  // present one for whom an old version is kept.
  Result<> for_each(const Readers& readers,
                    FunctionRef<Result<>(const RecordRef&, uint64_t kept_for)> visit) const;

  // Visits the key of each put with a sequence in (`above`, `through`], the latest first, without
  // walking older ones.
  void for_each_put(uint64_t above, uint64_t through, FunctionRef<void(ByteView key)> visit) const;

  uint64_t max_seq() const { return max_seq_.load(std::memory_order_relaxed); }
  bool empty() const { return keys_.first() == nullptr; }

 private:
  friend class MemtableCursor;
  friend class PutBatch;

  void put(const RecordRef& record, uint64_t hash, const SkipList::Path* path);

  const Comparator comparator_;
  KeyIndex index_;
  SkipList keys_;
  Arena versions_;  // apart from the keys, so that a search stays within less memory
  std::atomic<const Version*> latest_put_ = nullptr;
  std::atomic<uint64_t> max_seq_ = 0;
};

// Puts records into any number of memtables, in the order given. A put spends nearly all its time
// on cache misses, and the misses of several searches that take turns overlap.
class PutBatch {
 public:
  // Record and `place` must stay valid until `finish`. A place in another memtable is ignored.
  void add(Memtable& memtable, const RecordRef& record, uint64_t hash,
           const std::optional<Memtable::Place>& place = {}) {
    memtable.index_.prefetch(hash);
    Put& put = puts_[size_++] = {&memtable, record, hash};
    if (place && place->memtable == &memtable) {
      put.path = &place->path;
      __builtin_prefetch(place->path[0]);
    }
    if (size_ == kCapacity) finish();
  }

  // Does the puts that are still waiting.
  void finish();

 private:
  static constexpr size_t kCapacity = 16;

  struct Put {
    Memtable* memtable;
    RecordRef record;
    uint64_t hash;
    const SkipList::Path* path = nullptr;
  };

  void search_side_by_side();

  size_t size_ = 0;
  std::array<Put, kCapacity> puts_;
  std::array<SkipList::Search, kCapacity> searches_;
};

// Shows of each key only the version that a reader at one sequence sees, tombstones included. It
// borrows the memtable.
class MemtableCursor final : public Cursor {
 public:
  // With `shown_seq`, every entry claims that sequence in place of its own.
  MemtableCursor(const Memtable& memtable, uint64_t read_seq,
                 std::optional<uint64_t> shown_seq = {})
      : memtable_(&memtable), read_seq_(read_seq), shown_seq_(shown_seq) {}

  void seek(ByteView key, uint64_t seq) override;
  void seek_for_prev(ByteView key, uint64_t seq) override;
  void seek_to_first() override { forward_from(memtable_->keys_.first()); }
  void seek_to_last() override { backward_from(memtable_->keys_.last()); }
  void next() override { forward_from(node_->next()); }
  void prev() override { backward_from(memtable_->keys_.last_before(node_->key())); }

 private:
  void forward_from(const KeyNode* node);
  void backward_from(const KeyNode* node);
  bool stand_on(const KeyNode* node);

  const Memtable* memtable_;
  uint64_t read_seq_;
  std::optional<uint64_t> shown_seq_;
  const KeyNode* node_ = nullptr;
};

}  // namespace kelbrant::rivize
