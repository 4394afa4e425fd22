// Reads settings from environment variables, and parses the numbers of all settings.

#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include "base/text/utf8.h"

namespace kelbrant {

// Digits after an optional "+", and nothing else: no blanks, no unit, no overflow.
template <std::unsigned_integral T = uint64_t>
std::optional<T> parse_decimal(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  T value = 0;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, value);
  if (error != std::errc() || stop != end) return std::nullopt;
  return value;
}

// The whole text as a number with an optional sign, fraction and exponent, or an infinity or NaN.
inline std::optional<double> parse_float(std::string_view text) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  double number = 0;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  // `from_chars` also takes "nan(...)".
  if (error == std::errc::invalid_argument || stop != end || text.ends_with(')')) {
    return std::nullopt;
  }
  if (error == std::errc()) return number;
  // Too large or too small to be told apart from infinity or zero.
  return std::strtod(std::string(text).c_str(), nullptr);
}

// A value that is not UTF-8 counts as unset.
inline std::optional<std::string> env_text(const char* name) {
  const char* const value = std::getenv(name);
  if (value == nullptr || !is_utf8(value)) return std::nullopt;
  return value;
}

}  // namespace kelbrant
