#include "graph/text/words.h"

#include "base/text/utf8.h"
#include "graph/text/unicode.h"

namespace kelbrant::graph {
namespace {

using enum WordBreak;

bool is_line_end(WordBreak c) { return c == kCr || c == kLf || c == kNewline; }
bool is_attached(WordBreak c) { return c == kExtend || c == kFormat || c == kZwj; }
bool is_letter(WordBreak c) { return c == kALetter || c == kHebrewLetter; }
bool is_letter_or_digit(WordBreak c) { return is_letter(c) || c == kNumeric; }

// Whether `middle` is punctuation that holds its two neighbours together.
bool bridges(WordBreak left, WordBreak middle, WordBreak right) {
  const bool letters = is_letter(left) && is_letter(right);
  const bool digits = left == kNumeric && right == kNumeric;
  switch (middle) {
    case kMidLetter:  // WB6, WB7
      return letters;
    case kMidNum:  // WB11, WB12
      return digits;
    case kMidNumLet:
    case kSingleQuote:
      return letters || digits;
    case kDoubleQuote:  // WB7b, WB7c
      return left == kHebrewLetter && right == kHebrewLetter;
    default:
      return false;
  }
}

bool adjoins(WordBreak left, WordBreak right) {
  if (is_letter_or_digit(left) && is_letter_or_digit(right)) return true;  // WB5, WB8 to WB10
  if (left == kHebrewLetter && right == kSingleQuote) return true;         // WB7a
  if (left == kKatakana && right == kKatakana) return true;                // WB13
  if (left != kExtendNumLet && right != kExtendNumLet) return false;
  const WordBreak other = left == kExtendNumLet ? right : left;  // WB13a, WB13b
  return is_letter_or_digit(other) || other == kKatakana || other == kExtendNumLet;
}

WordBreak first_unattached(std::string_view text) {
  while (!text.empty()) {
    const WordBreak c = CharProperties::of(take_code_point(text)).word_break();
    if (!is_attached(c)) return c;
  }
  return kOther;
}

// The end of a growing segment: as much of it as the rules look back on.
class Tail {
 public:
  explicit Tail(WordBreak first) : last_(first), last_unattached_(first) {}

  // Whether there is no boundary before `next`, which `rest` follows.
  bool continues_with(CharProperties next, std::string_view rest) const {
    const WordBreak right = next.word_break();
    const WordBreak left = last_unattached_;
    if (last_ == kCr && right == kLf) return true;                                 // WB3
    if (is_line_end(last_) || is_line_end(right)) return false;                    // WB3a, WB3b
    if (last_ == kZwj && next.is_pictographic()) return true;                      // WB3c
    if (last_ == kWSegSpace && right == kWSegSpace) return true;                   // WB3d
    if (is_attached(right)) return true;                                           // WB4
    if (left == kRegionalIndicator && right == left) return before_that_ != left;  // WB15, WB16
    return adjoins(left, right) || bridges(before_that_, left, right) ||
           bridges(left, right, first_unattached(rest));
  }

  void append(WordBreak next) {
    last_ = next;
    if (is_attached(next)) return;
    before_that_ = last_unattached_;
    last_unattached_ = next;
  }

 private:
  WordBreak last_;
  WordBreak last_unattached_;
  WordBreak before_that_ = kOther;
};

}  // namespace

Segment take_segment(std::string_view& text) {
  const std::string_view whole = text;
  const CharProperties first = CharProperties::of(take_code_point(text));
  bool is_word = first.is_alphanumeric();
  Tail tail(first.word_break());
  while (!text.empty()) {
    std::string_view rest = text;
    const CharProperties next = CharProperties::of(take_code_point(rest));
    if (!tail.continues_with(next, rest)) break;
    tail.append(next.word_break());
    is_word |= next.is_alphanumeric();
    text = rest;
  }
  return {whole.substr(0, whole.size() - text.size()), is_word};
}

}  // namespace kelbrant::graph
