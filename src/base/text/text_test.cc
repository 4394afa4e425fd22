#include "base/text/text.h"

#include <limits>

#include "base/testing/test.h"

namespace kelbrant {
namespace {

using namespace std::string_view_literals;

TEST(Text, QuotesWhatCannotBeSeen) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", R"("")"},
      {"it's é 日本", R"("it's é 日本")"},
      {"\\\"\t\r\n\0"sv, R"("\\\"\t\r\n\0")"},
      {"\x01\x7f", R"("\u{1}\u{7f}")"},
      {"e\u0301", R"("e\u{301}")"},
      {"\u00a0\u200b\ue000\U0010ffff", R"("\u{a0}\u{200b}\u{e000}\u{10ffff}")"},
      {"a\xff", "\"a\ufffd\""},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(quoted_text(text), expected);
}

TEST(Text, EscapesLabels) { EXPECT_EQ(escape_label("a\"\\\nn"), R"(a\"\\\nn)"); }

TEST(Text, ListsBytesAsUnsignedNumbers) {
  EXPECT_EQ(byte_list(""), "[]");
  EXPECT_EQ(byte_list("k1\xff"), "[107, 49, 255]");
}

TEST(Text, RendersFloatsWithTheShortestDigits) {
  const std::tuple<double, std::string_view, std::string_view> cases[] = {
      {0.0, "0", "0.0"},
      {-0.0, "-0", "-0.0"},
      {120.0, "120", "120.0"},
      {-12.5, "-12.5", "-12.5"},
      {1e-4, "0.0001", "0.0001"},
      {1.5e-7, "0.00000015", "1.5e-7"},
      {1e15, "1000000000000000", "1000000000000000.0"},
      {1e16, "10000000000000000", "1e16"},
      {1e23, "100000000000000000000000", "1e23"},
      {std::numeric_limits<double>::quiet_NaN(), "NaN", "NaN"},
      {-std::numeric_limits<double>::infinity(), "-inf", "-inf"},
  };
  for (const auto& [value, plain, debug] : cases) {
    EXPECT_EQ(plain_float(value), plain);
    EXPECT_EQ(debug_float(value), debug);
  }
  EXPECT_EQ(debug_float(0.1f), "0.1");
}

TEST(Text, TakesTextsApartAtWhiteSpace) {
  using Words = std::vector<std::string_view>;
  const std::tuple<std::string_view, std::string_view, Words> cases[] = {
      {"", "", {}},
      {" \t\u3000", "", {}},
      {"one", "one", {"one"}},
      {"\u00a0one  two\n", "one  two", {"one", "two"}},
  };
  for (const auto& [text, trimmed, words] : cases) {
    EXPECT_EQ(trim_white_space(text), trimmed);
    EXPECT_EQ(split_words(text), words);
  }
}

}  // namespace
}  // namespace kelbrant
