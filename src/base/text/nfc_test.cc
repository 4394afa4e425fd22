#include "base/text/nfc.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include "base/random.h"
#include "base/testing/test.h"
#include "base/text/utf8.h"

namespace kelbrant {
namespace {

TEST(Nfc, IsThatOfUnicode) {
  // Marks that are reordered, marks that decompose, and letters that compose with marks.
  constexpr char32_t kCharacters[] = {'a',    'e',    0xe9,   0x1ea1,  0x301,   0x323,   0x308,
                                      0x344,  0x345,  0xf71,  0xf72,   0xf73,   0xf75,   0xf81,
                                      0x1100, 0x1161, 0x11a8, 0xac00,  0x9c7,   0x9be,   0x3b1,
                                      0x1fb7, 0x212b, 0x2126, 0x1d15e, 0x1d165, 0x1d16d, 0x5bf};
  UErrorCode status = U_ZERO_ERROR;
  const auto* const reference = icu::Normalizer2::getNFCInstance(status);
  const uint64_t seed = fresh_seed();
  SCOPED_TRACE(seed);
  Random random(seed);
  for (int round = 0; round < 5000; ++round) {
    std::string raw, expected;
    for (uint64_t size = random.below(12); size > 0; --size) {
      append_code_point(raw, kCharacters[random.below(std::size(kCharacters))]);
    }
    icu::StringByteSink sink(&expected);
    reference->normalizeUTF8(0, raw, sink, nullptr, status);
    ASSERT_EQ(to_nfc(raw), expected);
    ASSERT_EQ(is_nfc(raw), raw == expected);
    ASSERT_TRUE(is_nfc(expected));
  }
}

// An insertion sort of these marks would take hours.
TEST(Nfc, IsMadeAtOnceOfLongRunsOfMarks) {
  std::string below, above, mixed;
  for (int i = 0; i < 1'000'000; ++i) {
    below += "\u0323";
    above += "\u0301";
    mixed += "\u0301\u0323";
  }
  EXPECT_FALSE(is_nfc(mixed));
  EXPECT_EQ(to_nfc(mixed), below + above);
}

}  // namespace
}  // namespace kelbrant
