// UTF-8. A C++ string promises no encoding, so text from outside is checked with these.

#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant {

namespace detail {

inline constexpr uint64_t kTopBits = 0x8080808080808080;

// Of at most 16 bytes, with loads that overlap in place of a loop.
inline bool is_short_ascii(ByteView bytes) {
  const char* const begin = bytes.data();
  const size_t size = bytes.size();
  uint64_t bits = 0;
  if (size >= 8) {
    bits = load_le<uint64_t>(begin) | load_le<uint64_t>(begin + size - 8);
  } else if (size >= 4) {
    bits = load_le<uint32_t>(begin) | load_le<uint32_t>(begin + size - 4);
  } else if (size > 0) {
    bits = static_cast<uint8_t>(begin[0] | begin[size / 2] | begin[size - 1]);
  }
  return (bits & kTopBits) == 0;
}

bool is_any_utf8(ByteView bytes);

}  // namespace detail

// Strict: no overlong forms, no surrogates, nothing above U+10FFFF. The decoder asks this of every
// string, and most are short names.
inline bool is_utf8(ByteView bytes) {
  return (bytes.size() <= 16 && detail::is_short_ascii(bytes)) || detail::is_any_utf8(bytes);
}

// The bytes as text, each ill-formed sequence replaced by U+FFFD.
std::string utf8_lossy(ByteView bytes);

// Removes the first character from a non-empty text and returns it; U+FFFD if it is ill-formed.
char32_t take_code_point(std::string_view& text);

void append_code_point(std::string& out, char32_t code_point);

}  // namespace kelbrant
