// Cuts text at the default word boundaries of UAX #29. No dictionary is used: in scripts written
// without blanks each character stands alone, except that katakana stay together.

#pragma once

#include <string_view>

namespace kelbrant::graph {

struct Segment {
  std::string_view text;
  // It has an alphanumeric character, unlike blanks, punctuation and symbols.
  bool is_word = false;
};

// Removes the first segment from a text that is not empty.
Segment take_segment(std::string_view& text);

}  // namespace kelbrant::graph
