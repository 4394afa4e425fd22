#include "pack/format/wire_fields.h"

namespace kelbrant::pack {

bool WireFields::read(uint64_t& value) {
  const char* const next = load_varint(at_, end_, value);
  if (next) [[likely]] {
    at_ = next;
    return true;
  }
  return fail_with(end_ - at_ < static_cast<ptrdiff_t>(kMaxVarintSize) ? "truncated varint"
                                                                       : "varint overflow");
}

bool WireFields::next() {
  if (at_ == end_) return false;
  uint64_t tag = 0;
  if (!read(tag)) return false;
  if (tag > 0x7'ffff'ffff) return fail_with("field number overflow");
  if (tag < 8) return fail_with("field number zero");
  number_ = static_cast<uint32_t>(tag >> 3);
  has_content_ = false;
  uint64_t size = 0;
  switch (tag & 7) {
    case 0:
      return read(value_);
    case 1:
      size = 8;
      break;
    case 2:
      if (!read(size)) return false;
      has_content_ = true;
      break;
    case 5:
      size = 4;
      break;
    default:
      return fail_with("unsupported wire type");
  }
  if (size > static_cast<uint64_t>(end_ - at_)) {
    return fail_with("truncated length-delimited field");
  }
  content_ = ByteView(at_, size);
  at_ += size;
  return true;
}

}  // namespace kelbrant::pack
