#include "base/text/utf8.h"

#include <algorithm>

#include <unicode/utf8.h>

namespace kelbrant {
namespace {

constexpr char32_t kReplacement = 0xfffd;

// Negative for an ill-formed sequence, of which the longest well-formed beginning is removed.
inline UChar32 take_checked(std::string_view& text) {
  const auto size = static_cast<int32_t>(std::min<size_t>(text.size(), U8_MAX_LENGTH));
  int32_t used = 0;
  UChar32 code_point;
  U8_NEXT(text.data(), used, size, code_point);
  text.remove_prefix(used);
  return code_point;
}

template <size_t kSize>
bool is_ascii(const char* bytes) {
  uint64_t bits = 0;
#pragma GCC unroll 4
  for (size_t i = 0; i < kSize; i += 8) bits |= load_le<uint64_t>(bytes + i);
  return (bits & detail::kTopBits) == 0;
}

// Leaves nothing, or a text with a byte that is not ASCII among its first 16.
void skip_ascii(ByteView& bytes) {
  while (bytes.size() >= 32 && is_ascii<32>(bytes.data())) bytes.remove_prefix(32);
  if (bytes.size() >= 16 && is_ascii<16>(bytes.data())) bytes.remove_prefix(16);
  if (bytes.size() < 16 && detail::is_short_ascii(bytes)) bytes = {};
}

}  // namespace

bool detail::is_any_utf8(ByteView bytes) {
  for (skip_ascii(bytes); !bytes.empty(); skip_ascii(bytes)) {
    const size_t rest = bytes.size() - std::min<size_t>(bytes.size(), 16);
    while (bytes.size() > rest) {
      if (take_checked(bytes) < 0) return false;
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
