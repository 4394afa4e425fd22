// Places in the text of a script, and what is wrong there.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"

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

// The first fault of a script. The span lies in the whole script, whichever statement it is in.
class ParseError {
 public:
  ParseError(std::string message, Span span) : message_(std::move(message)), span_(span) {}

  const std::string& message() const { return message_; }
  Span span() const { return span_; }

 private:
  std::string message_;
  Span span_;
};

template <typename T = void>
using Parsed = Result<T, ParseError>;

}  // namespace kelbrant::cypher
