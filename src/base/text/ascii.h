// Lower case and case-insensitive comparison for ASCII. Other letters stay as they are.

#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace kelbrant {

inline char to_lower(char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; }

inline std::string to_lower(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = to_lower(c);
  return lower;
}

inline bool equal_in_any_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, [](char x, char y) { return to_lower(x) == to_lower(y); });
}

}  // namespace kelbrant
