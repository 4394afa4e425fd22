#include "base/text/normal_form.h"

#include <utility>

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include "base/random.h"
#include "base/testing/test.h"
#include "base/text/utf8.h"

namespace kelbrant {
namespace {

TEST(NormalForm, IsThatOfUnicode) {
  // Marks that are reordered, marks that decompose, letters that compose with marks, and characters
  // of which only the plainer forms make marks.
  constexpr char32_t kCharacters[] = {'a',    'e',    0xe9,   0x1ea1,  0x301,   0x323,   0x308,
                                      0x344,  0x345,  0xf71,  0xf72,   0xf73,   0xf75,   0xf81,
                                      0x1100, 0x1161, 0x11a8, 0xac00,  0x9c7,   0x9be,   0x3b1,
                                      0x1fb7, 0x212b, 0x2126, 0x1d15e, 0x1d165, 0x1d16d, 0x5bf,
                                      0xa8,   0x37a,  0xfb01, 0xff76,  0xff9e,  0x1e9b,  0xfe71};
  UErrorCode status = U_ZERO_ERROR;
  const std::pair<NormalForm, const icu::Normalizer2*> kForms[] = {
      {NormalForm::kC, icu::Normalizer2::getNFCInstance(status)},
      {NormalForm::kD, icu::Normalizer2::getNFDInstance(status)},
      {NormalForm::kKC, icu::Normalizer2::getNFKCInstance(status)},
      {NormalForm::kKD, icu::Normalizer2::getNFKDInstance(status)}};
  const uint64_t seed = fresh_seed();
  SCOPED_TRACE(seed);
  Random random(seed);
  for (int round = 0; round < 5000; ++round) {
    std::string raw;
    for (uint64_t size = random.below(12); size > 0; --size) {
      append_code_point(raw, kCharacters[random.below(std::size(kCharacters))]);
    }
    for (const auto& [form, reference] : kForms) {
      std::string expected;
      icu::StringByteSink sink(&expected);
      reference->normalizeUTF8(0, raw, sink, nullptr, status);
      ASSERT_EQ(to_normal_form(raw, form), expected);
      if (form != NormalForm::kC) continue;
      ASSERT_EQ(is_nfc(raw), raw == expected);
      ASSERT_TRUE(is_nfc(expected));
    }
  }
}

// An insertion sort of these marks would take hours.
TEST(NormalForm, IsMadeAtOnceOfLongRunsOfMarks) {
  std::string voiced, below, above, mixed, wide;
  for (int i = 0; i < 1'000'000; ++i) {
    voiced += "\u3099";
    below += "\u0323";
    above += "\u0301";
    mixed += "\u0301\u0323";
    wide += "\u0301\uff9e";
  }
  EXPECT_FALSE(is_nfc(mixed));
  EXPECT_EQ(to_nfc(mixed), below + above);
  EXPECT_EQ(to_normal_form(mixed, NormalForm::kD), below + above);
  EXPECT_EQ(to_normal_form(wide, NormalForm::kKC), voiced + above);
}

}  // namespace
}  // namespace kelbrant
