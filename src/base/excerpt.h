// The beginning of a text that may be long.

#pragma once

#include <cstddef>
#include <string_view>

#include "base/utf8.h"

namespace kelbrant {

// Never ends inside a character.
inline std::string_view first_characters(std::string_view text, size_t count) {
  std::string_view rest = text;
  for (; count > 0 && !rest.empty(); --count) take_code_point(rest);
  return text.substr(0, text.size() - rest.size());
}

}  // namespace kelbrant
