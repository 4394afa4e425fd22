// The keys that a transaction has written, or read: each once, in the order of its first use, with
// the last record given for it. One thread at a time changes it.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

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
    const uint32_t number = slots_[slot_of(family, key)];
    return number == kFree ? nullptr : &records_[number - 1].record;
  }

  std::span<const FamilyRecord> all() const { return records_; }
  bool empty() const { return records_.empty(); }
  void clear();

 private:
  static constexpr uint32_t kFree = 0;

  // The slot that holds the key, or the free one where it belongs.
  size_t slot_of(const ColumnFamily& family, const LookupKey& key) const;
  void grow();

  Arena bytes_;
  std::vector<FamilyRecord> records_;
  std::vector<uint32_t> slots_;  // open addressing; the numbers of records, from 1
};

}  // namespace kelbrant::rivize
