#include "graph/text/unicode.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "base/text/utf8.h"

namespace kelbrant::graph {
namespace {

// Every `step`-th code point from `first` to `last` has its lower case `offset` further on.
struct LowercaseRun {
  char32_t first;
  char32_t last;
  uint32_t step;
  int32_t offset;
};

// An entry of `kPropertyRuns` is a code point, shifted by this, and the properties that hold from
// there up to the next entry.
constexpr int kPropertyBits = 9;
constexpr uint32_t kPropertyMask = (1 << kPropertyBits) - 1;

#include "graph/text/unicode_table.inc"

constexpr uint32_t search_properties(char32_t code_point) {
  const uint32_t last_of_code_point = code_point << kPropertyBits | kPropertyMask;
  return *std::prev(std::ranges::upper_bound(kPropertyRuns, last_of_code_point)) & kPropertyMask;
}

constexpr auto kAsciiProperties = [] {
  std::array<uint16_t, 0x80> properties{};
  for (char32_t c = 0; c < properties.size(); ++c) properties[c] = search_properties(c);
  return properties;
}();

char32_t simple_lowercase(char32_t code_point) {
  const auto run = std::ranges::lower_bound(kLowercaseRuns, code_point, {}, &LowercaseRun::last);
  const bool is_mapped = run != std::end(kLowercaseRuns) && code_point >= run->first &&
                         (code_point - run->first) % run->step == 0;
  return is_mapped ? code_point + run->offset : code_point;
}

// Whether the first character that is not case-ignorable is a cased one.
bool begins_cased(std::string_view text) {
  while (!text.empty()) {
    const CharProperties properties = CharProperties::of(take_code_point(text));
    if (!properties.is_case_ignorable()) return properties.is_cased();
  }
  return false;
}

}  // namespace

CharProperties CharProperties::of(char32_t code_point) {
  return CharProperties(code_point < kAsciiProperties.size() ? kAsciiProperties[code_point]
                                                             : search_properties(code_point));
}

void append_lowercase(std::string& out, std::string_view text) {
  bool follows_cased = false;
  while (!text.empty()) {
    const char32_t character = take_code_point(text);
    if (character < 0x80) {
      out.push_back(character >= 'A' && character <= 'Z' ? character - 'A' + 'a' : character);
    } else if (character == U'İ') {
      out += "i\u0307";
    } else if (character == U'Σ' && follows_cased && !begins_cased(text)) {
      out += "ς";
    } else {
      append_code_point(out, simple_lowercase(character));
    }
    const CharProperties properties = CharProperties::of(character);
    if (!properties.is_case_ignorable()) follows_cased = properties.is_cased();
  }
}

}  // namespace kelbrant::graph
