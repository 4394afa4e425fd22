#include "base/text/hex.h"

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(Hex, WritesLowerCaseAndReadsEither) {
  const Bytes bytes("\x00\xab\xff\x19", 4);
  EXPECT_EQ(to_hex(bytes), "00abff19");
  EXPECT_EQ(from_hex("00ABfF19"), bytes);
  EXPECT_EQ(from_hex(""), "");
}

TEST(Hex, RefusesAnythingElse) {
  for (const char* text :
       {"abc", "0g", "G0", "0 ", "+1", "-1", "0x", "é", "/0", ":0", "@0", "`0"}) {
    EXPECT_EQ(from_hex(text), std::nullopt) << text;
  }
}

}  // namespace
}  // namespace kelbrant
