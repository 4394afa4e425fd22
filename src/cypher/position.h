// Places in the text of a script.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace kelbrant::cypher {

// From the first byte to just past the last.
struct Span {
  size_t begin = 0;
  size_t end = 0;

  bool operator==(const Span&) const = default;
};

// Both count from 1, the column in characters.
struct LineColumn {
  uint32_t line = 1;
  uint32_t column = 1;

  bool operator==(const LineColumn&) const = default;
};

// An offset at or past the end gives the place after the last character.
LineColumn line_column(std::string_view script, size_t offset);

}  // namespace kelbrant::cypher
