// Bytes as hexadecimal text, two digits a byte.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant {

// Lower case.
std::string to_hex(ByteView bytes);

// -1 unless it is a digit, in either case.
constexpr int hex_digit(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
  if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
  return -1;
}

// Takes either case; nothing for an odd length or any other character.
std::optional<Bytes> from_hex(std::string_view text);

}  // namespace kelbrant
