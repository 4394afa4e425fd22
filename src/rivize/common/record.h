// One version of one key, as it travels from a commit through log and memtable into tables, and
// the encoding that log frames and table blocks share (see docs/table-format.md).

#pragma once

#include <cstdint>
#include <limits>

#include "base/bytes.h"
#include "base/varint.h"

namespace kelbrant::rivize {

// In internal order, before all versions of a key. Sequence 0, which none has, is after them.
inline constexpr uint64_t kMaxSeq = std::numeric_limits<uint64_t>::max();

// Borrows its key and value.
struct RecordRef {
  ByteView key;
  ByteView value;
  uint64_t seq = 0;
  int64_t expiry = 0;  // nanoseconds since the UNIX epoch; 0 for never
  bool tombstone = false;
  bool reserved = false;  // stored and copied, never interpreted
};

constexpr bool is_expired(int64_t expiry, int64_t now_ns) {
  return expiry != 0 && expiry <= now_ns;
}

// A record as it is stored. Only tables spill values.
struct Entry : RecordRef {
  // The value is in the table's value log, and `value` holds the 8 bytes of its offset there.
  bool spilled = false;
  uint64_t value_size = 0;  // of the value itself, wherever it is
};

inline constexpr uint8_t kTombstoneFlag = 0x01;
inline constexpr uint8_t kExpiryFlag = 0x02;
inline constexpr uint8_t kSpilledFlag = 0x04;
inline constexpr uint8_t kReservedFlag = 0x10;

// The most that an encoded record takes beyond its key and value.
inline constexpr size_t kMaxRecordOverhead = 1 + 4 * kMaxVarintSize;

// The stored key is `key_prefix` followed by the record's own.
void append_record(Bytes& out, const RecordRef& record, ByteView key_prefix = {});

// Appends the record with `offset` in place of its value.
void append_spilled_record(Bytes& out, const RecordRef& record, uint64_t offset);

// Reads one entry from [from, end) and returns its end; null if it is malformed or cut off.
inline const char* decode_entry(const char* from, const char* end, Entry& entry) {
  if (from >= end) return nullptr;
  const uint8_t flags = *from++;
  uint64_t key_size = 0;
  uint64_t zigzag = 0;
  if (!(from = load_varint(from, end, key_size))) return nullptr;
  if (!(from = load_varint(from, end, entry.value_size))) return nullptr;
  if (!(from = load_varint(from, end, entry.seq))) return nullptr;
  if ((flags & kExpiryFlag) && !(from = load_varint(from, end, zigzag))) return nullptr;
  entry.expiry = static_cast<int64_t>((zigzag >> 1) ^ -(zigzag & 1));
  entry.tombstone = flags & kTombstoneFlag;
  entry.reserved = flags & kReservedFlag;
  entry.spilled = flags & kSpilledFlag;

  const uint64_t left = end - from;
  const uint64_t stored_size = entry.spilled ? sizeof(uint64_t) : entry.value_size;
  if (key_size > left || stored_size > left - key_size) return nullptr;
  entry.key = {from, key_size};
  entry.value = {from + key_size, stored_size};
  return from + key_size + stored_size;
}

}  // namespace kelbrant::rivize
