#include "rivize/common/record.h"

namespace kelbrant::rivize {
namespace {

void append_all_but_value(Bytes& out, const RecordRef& record, ByteView key_prefix, uint8_t flags) {
  if (record.tombstone) flags |= kTombstoneFlag;
  if (record.expiry != 0) flags |= kExpiryFlag;
  if (record.reserved) flags |= kReservedFlag;
  char header[kMaxRecordOverhead] = {static_cast<char>(flags)};
  char* end = store_varint(header + 1, key_prefix.size() + record.key.size());
  end = store_varint(end, record.value.size());
  end = store_varint(end, record.seq);
  if (record.expiry != 0) {
    end = store_varint(end, (static_cast<uint64_t>(record.expiry) << 1) ^ (record.expiry >> 63));
  }
  out.append(header, end - header);
  if (!key_prefix.empty()) out.append(key_prefix);
  out.append(record.key);
}

}  // namespace

void append_record(Bytes& out, const RecordRef& record, ByteView key_prefix) {
  append_all_but_value(out, record, key_prefix, 0);
  out.append(record.value);
}

void append_spilled_record(Bytes& out, const RecordRef& record, uint64_t offset) {
  append_all_but_value(out, record, {}, kSpilledFlag);
  append_le(out, offset);
}

}  // namespace kelbrant::rivize
