#include "base/utf8.h"

#include <algorithm>

#include <unicode/utf8.h>

namespace kelbrant {
namespace {

constexpr char32_t kReplacement = 0xfffd;

// Negative for an ill-formed sequence, of which the longest well-formed beginning is removed.
UChar32 take_checked(std::string_view& text) {
  const auto size = static_cast<int32_t>(std::min<size_t>(text.size(), U8_MAX_LENGTH));
  int32_t used = 0;
  UChar32 code_point;
  U8_NEXT(text.data(), used, size, code_point);
  text.remove_prefix(used);
  return code_point;
}

}  // namespace

bool is_utf8(ByteView bytes) {
  constexpr uint64_t kTopBits = 0x8080808080808080;
  while (!bytes.empty()) {
    if (bytes.size() >= 8 && (load_le<uint64_t>(bytes.data()) & kTopBits) == 0) {
      bytes.remove_prefix(8);
    } else if (take_checked(bytes) < 0) {
      return false;
    }
  }
  return true;
}

std::string utf8_lossy(ByteView bytes) {
  std::string text;
  text.reserve(bytes.size());
  while (!bytes.empty()) append_code_point(text, take_code_point(bytes));
  return text;
}

char32_t take_code_point(std::string_view& text) {
  const UChar32 code_point = take_checked(text);
  return code_point < 0 ? kReplacement : static_cast<char32_t>(code_point);
}

void append_code_point(std::string& out, char32_t code_point) {
  char buffer[U8_MAX_LENGTH];
  size_t size = 0;
  U8_APPEND_UNSAFE(buffer, size, code_point);
  out.append(buffer, size);
}

}  // namespace kelbrant
