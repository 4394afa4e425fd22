#include "rivize/record.h"

namespace kelbrant::rivize {
namespace {

void append_all_but_value(Bytes& out, const RecordRef& record, uint8_t flags) {
  if (record.tombstone) flags |= kTombstoneFlag;
  if (record.expiry != 0) flags |= kExpiryFlag;
  if (record.reserved) flags |= kReservedFlag;
  char header[kMaxRecordOverhead] = {static_cast<char>(flags)};
  char* end = store_varint(header + 1, record.key.size());
  end = store_varint(end, record.value.size());
  end = store_varint(end, record.seq);
  if (record.expiry != 0) {
    end = store_varint(end, (static_cast<uint64_t>(record.expiry) << 1) ^ (record.expiry >> 63));
  }
  out.append(header, end - header);
  out.append(record.key);
}

}  // namespace

void append_record(Bytes& out, const RecordRef& record) {
  append_all_but_value(out, record, 0);
  out.append(record.value);
}

void append_spilled_record(Bytes& out, const RecordRef& record, uint64_t offset) {
  append_all_but_value(out, record, kSpilledFlag);
  append_le(out, offset);
}

}  // namespace kelbrant::rivize
