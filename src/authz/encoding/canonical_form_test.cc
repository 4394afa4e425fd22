#include "authz/encoding/canonical_form.h"

#include <bit>
#include <utility>

#include <fmt/core.h>

#include "authz/encoding/canonical_json.h"
#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

Bytes text(ByteView raw) { return canonicalize(MediaClass::kText, raw); }
Bytes json(ByteView raw) { return canonicalize(MediaClass::kJson, raw); }

TEST(CanonicalText, ForgetsHowTheTextWasSaved) {
  EXPECT_EQ(text("a \t\r\nb\r\rc  \n\n \n"), "a\nb\n\nc");
  EXPECT_EQ(text("\r\n\n a"), "\n\n a");
  EXPECT_EQ(text(" \t\r\n \n"), "");
  EXPECT_EQ(text("\xef\xbb\xbf"), "");
  EXPECT_EQ(text("\xef\xbb\xbf\xef\xbb\xbfx"), "\xef\xbb\xbfx");
  EXPECT_EQ(text("\xff|\xe2\x82|\xed\xa0\x80"), "\ufffd|\ufffd|\ufffd\ufffd\ufffd");
  EXPECT_EQ(text("e\u0301"), "\u00e9");
  EXPECT_EQ(canonicalize(MediaClass::kBinary, "a \r\n"), "a \r\n");
}

// The examples of RFC 8785.
TEST(CanonicalJson, HasOneForm) {
  EXPECT_EQ(json(R"({
    "numbers": [333333333.33333329, 1E30, 4.50, 2e-3, 0.000000000000000000000000001],
    "string": "\u20ac$\u000F\u000aA'\u0042\u0022\u005c\\\"\/",
    "literals": [null, true, false]})"),
            "{\"literals\":[null,true,false],\"numbers\":[333333333.3333333,1e+30,4.5,0.002,1e-27],"
            "\"string\":\"\u20ac$\\u000f\\nA'B\\\"\\\\\\\\\\\"/\"}");
  EXPECT_EQ(json(R"({"\u20ac": "Euro Sign", "\r": "Carriage Return",
                     "\ufb33": "Hebrew Letter Dalet With Dagesh", "1": "One",
                     "\ud83d\ude00": "Emoji: Grinning Face", "\u0080": "Control",
                     "\u00f6": "Latin Small Letter O With Diaeresis"})"),
            "{\"\\r\":\"Carriage Return\",\"1\":\"One\",\"\u0080\":\"Control\","
            "\"\u00f6\":\"Latin Small Letter O With Diaeresis\",\"\u20ac\":\"Euro Sign\","
            "\"\U0001f600\":\"Emoji: Grinning Face\","
            "\"\ufb33\":\"Hebrew Letter Dalet With Dagesh\"}");

  constexpr std::pair<uint64_t, std::string_view> kNumbers[] = {
      {0x0000000000000000, "0"},
      {0x8000000000000000, "0"},
      {0x0000000000000001, "5e-324"},
      {0x8000000000000001, "-5e-324"},
      {0x7fefffffffffffff, "1.7976931348623157e+308"},
      {0xffefffffffffffff, "-1.7976931348623157e+308"},
      {0x4340000000000000, "9007199254740992"},
      {0xc340000000000000, "-9007199254740992"},
      {0x4430000000000000, "295147905179352830000"},
      {0x44b52d02c7e14af5, "9.999999999999997e+22"},
      {0x44b52d02c7e14af6, "1e+23"},
      {0x44b52d02c7e14af7, "1.0000000000000001e+23"},
      {0x444b1ae4d6e2ef4e, "999999999999999700000"},
      {0x444b1ae4d6e2ef4f, "999999999999999900000"},
      {0x444b1ae4d6e2ef50, "1e+21"},
      {0x3eb0c6f7a0b5ed8c, "9.999999999999997e-7"},
      {0x3eb0c6f7a0b5ed8d, "0.000001"},
      {0x41b3de4355555553, "333333333.3333332"},
      {0x41b3de4355555554, "333333333.33333325"},
      {0x41b3de4355555555, "333333333.3333333"},
      {0x41b3de4355555556, "333333333.3333334"},
      {0x41b3de4355555557, "333333333.33333343"},
      {0xbecbf647612f3696, "-0.0000033333333333333333"},
      {0x43143ff3c1cb0959, "1424953923781206.2"}};
  for (const auto& [bits, expected] : kNumbers) {
    EXPECT_EQ(json(fmt::format("{:.17g}", std::bit_cast<double>(bits))), expected);
  }
  constexpr std::string_view kLong = "[9007199254740993,18446744073709551615,-9223372036854775808]";
  EXPECT_EQ(json(std::string(kLong)),
            "[9007199254740992,18446744073709552000,-9223372036854776000]");
  EXPECT_EQ(canonical_json(kLong, true), kLong);

  EXPECT_EQ(json(R"( {"b": 1.0, "a": {"d": [], "c": {}}, "b": [true, null], "a ": ","} )"),
            R"({"a":{"c":{},"d":[]},"a ":",","b":[true,null]})");
}

TEST(CanonicalJson, StaysAsItIsWhenItCannotBeRead) {
  const auto nested = [](size_t levels) {
    return std::string(levels, '[') + ' ' + std::string(levels, ']');
  };
  EXPECT_EQ(json(nested(127)).size(), 254u);
  for (const std::string& raw :
       {nested(128), std::string("[1, ]"), std::string("\xef\xbb\xbf{ }"), std::string("{ }\0", 4),
        std::string("{ }\0x", 5), std::string("{ } 1"), std::string("[1e999 ]"),
        std::string(R"([ "\ud800"])"), std::string("[ \"\xff\"]"), std::string(" "),
        std::string("[01 ]")}) {
    EXPECT_EQ(json(raw), raw);
  }
}

}  // namespace
}  // namespace kelbrant::authz
