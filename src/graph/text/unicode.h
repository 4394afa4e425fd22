// What the tokenizer needs to know of a character, frozen at Unicode 15.0. Terms are replicated
// state: were these taken from a library, its next version would make replicas differ.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kelbrant::graph {

// The Word_Break property of UAX #29, but for narrow no-break spaces, which are blanks here.
enum class WordBreak : uint8_t {
  kOther,
  kCr,
  kLf,
  kNewline,
  kExtend,
  kZwj,
  kFormat,
  kRegionalIndicator,
  kKatakana,
  kHebrewLetter,
  kALetter,
  kSingleQuote,
  kDoubleQuote,
  kMidNumLet,
  kMidLetter,
  kMidNum,
  kNumeric,
  kExtendNumLet,
  kWSegSpace,
};

class CharProperties {
 public:
  static CharProperties of(char32_t code_point);

  WordBreak word_break() const { return static_cast<WordBreak>(bits_ & 0x1f); }
  bool is_pictographic() const { return bits_ & (1 << 5); }
  // Alphabetic, or of the general category N.
  bool is_alphanumeric() const { return bits_ & (1 << 6); }
  bool is_cased() const { return bits_ & (1 << 7); }
  bool is_case_ignorable() const { return bits_ & (1 << 8); }

 private:
  explicit CharProperties(uint32_t bits) : bits_(bits) {}

  uint32_t bits_;
};

// Appends the text in lower case, by the full mapping without rules for any one language.
void append_lowercase(std::string& out, std::string_view text);

}  // namespace kelbrant::graph
