#include "base/text/base64.h"

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(Base64, EncodesAndDecodesWithAndWithoutPadding) {
  const struct {
    Bytes bytes;
    std::string padded, unpadded;
  } cases[] = {{"", "", ""},
               {"f", "Zg==", "Zg"},
               {"fo", "Zm8=", "Zm8"},
               {"foobar", "Zm9vYmFy", "Zm9vYmFy"},
               {hex_bytes("00 fb ff fe"), "APv//g==", "APv//g"}};
  for (const auto& [bytes, padded, unpadded] : cases) {
    EXPECT_EQ(to_base64(bytes), padded);
    EXPECT_EQ(to_base64_unpadded(bytes), unpadded);
    EXPECT_EQ(from_base64(padded), bytes);
    EXPECT_EQ(from_base64(unpadded), bytes);
  }
}

TEST(Base64, RefusesAnythingElse) {
  for (const char* text : {"Z", "Zg=", "Z===", "====", "Zg==Zg==", "Zm 8", "Zm-_", "Zm8\xc3"}) {
    EXPECT_EQ(from_base64(text), std::nullopt) << text;
  }
}

}  // namespace
}  // namespace kelbrant
