// The beginning of a text that may be long. It never ends inside a character.

#pragma once

#include <cstddef>
#include <string_view>

#include "base/text/utf8.h"

namespace kelbrant {

inline std::string_view first_characters(std::string_view text, size_t count) {
  if (text.size() <= count) return text;
  std::string_view rest = text;
  for (; count > 0 && !rest.empty(); --count) take_code_point(rest);
  return text.substr(0, text.size() - rest.size());
}

// Ends with a whole word, where words are written apart.
inline std::string_view first_words(std::string_view text, size_t characters) {
  const std::string_view first = first_characters(text, characters);
  const size_t end = first.size() < text.size() ? first.rfind(' ') : std::string_view::npos;
  return first.substr(0, end);
}

inline std::string_view first_bytes(std::string_view text, size_t size) {
  if (text.size() <= size) return text;
  while (size > 0 && (text[size] & 0xc0) == 0x80) --size;
  return text.substr(0, size);
}

}  // namespace kelbrant
