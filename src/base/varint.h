// Unsigned LEB128: seven bits a byte, lowest first, the top bit set on all bytes but the last.
// Both the storage engine's files and the wire encoding write their lengths this way.

#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "base/bytes.h"

namespace kelbrant {

inline constexpr size_t kMaxVarintSize = 10;

constexpr size_t varint_size(uint64_t value) { return (std::bit_width(value | 1) + 6) / 7; }

// Writes `varint_size(value)` bytes and returns their end.
inline char* store_varint(char* to, uint64_t value) {
  for (; value >= 0x80; value >>= 7) *to++ = static_cast<char>(value | 0x80);
  *to++ = static_cast<char>(value);
  return to;
}

inline void append_varint(Bytes& out, uint64_t value) {
  char buffer[kMaxVarintSize];
  out.append(buffer, store_varint(buffer, value) - buffer);
}

// Reads one varint from [from, end) and returns its end; null if it is cut off or exceeds 64 bits.
inline const char* load_varint(const char* from, const char* end, uint64_t& value) {
  if (from < end && static_cast<uint8_t>(*from) < 0x80) [[likely]] {
    value = static_cast<uint8_t>(*from);
    return from + 1;
  }
  uint64_t sum = 0;
  for (int shift = 0; shift < 64 && from < end; shift += 7) {
    const uint64_t byte = static_cast<uint8_t>(*from++);
    sum |= (byte & 0x7f) << shift;
    if (byte < 0x80) {
      if (shift == 63 && byte > 1) return nullptr;
      value = sum;
      return from;
    }
  }
  return nullptr;
}

}  // namespace kelbrant
