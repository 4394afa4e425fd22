// The keys that a transaction has written, or read: each once, in the order of its first use, with
// the last record given for it. One thread at a time changes it.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/huge_pages.h"
#include "rivize/common/record.h"
#include "rivize/engine/column_family.h"
#include "rivize/memtable/arena.h"

namespace kelbrant::rivize {

struct FamilyRecord {
  LookupKey key() const { return {record.key, hash}; }

  ColumnFamily* family;
  uint64_t hash;  // that of `hashed_key`
  RecordRef record;
};

class RecordSet {
 public:
  // Copies key and value. Their copies stay in place until `clear`, even once replaced. True if the
  // key is new.
  bool put(const FamilyRecord& added);

  // Null if there is none.
  const RecordRef* find(const ColumnFamily& family, const LookupKey& key) const {
    if (records_.empty()) return nullptr;
    const uint32_t number = slots_[slot_of(family, key)].number;
    return number == kFree ? nullptr : &records_[number - 1].record;
  }

  std::span<const FamilyRecord> all() const { return records_; }
  bool empty() const { return records_.empty(); }
  void clear();

 private:
  static constexpr uint32_t kFree = 0;

  // Most keys are looked up in vain, and the tag mostly tells that without a look at a record.
  struct Slot {
    uint32_t number = kFree;  // of the record, from 1
    uint32_t tag = 0;
  };

  static uint32_t tag_of(uint64_t hash) { return hash >> 32; }

  // The slot that holds the key, or the free one where it belongs.
  size_t slot_of(const ColumnFamily& family, const LookupKey& key) const;
  void grow();

  Arena bytes_;
  std::vector<FamilyRecord, HugePageAllocator<FamilyRecord>> records_;
  std::vector<Slot, HugePageAllocator<Slot>> slots_;  // open addressing
};

}  // namespace kelbrant::rivize
