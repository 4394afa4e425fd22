#include "base/text/utf8.h"

#include <vector>

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(Utf8, JudgesEverySequenceAtEveryPlace) {
  const std::pair<std::string_view, bool> cases[] = {
      {"", true},
      {"7f", true},
      {"c2 80", true},
      {"e0 a0 80", true},
      {"ed 9f bf", true},
      {"ef bf bf", true},
      {"f0 90 80 80", true},
      {"f4 8f bf bf", true},
      {"80", false},
      {"ff", false},
      {"c1 bf", false},
      {"e0 9f bf", false},
      {"f0 8f bf bf", false},
      {"ed a0 80", false},
      {"f4 90 80 80", false},
      {"c2", false},
      {"e2 82", false},
      {"f0 9f 98", false},
      {"c3 a9 80", false},
  };
  for (const auto& [digits, valid] : cases) {
    for (size_t before = 0; before < 70; ++before) {
      for (size_t after = 0; after < 40; ++after) {
        for (const Bytes start : {"", "é"}) {
          const Bytes text = start + Bytes(before, 'a') + hex_bytes(digits) + Bytes(after, 'z');
          // Exactly as long as the text, so that the address sanitizer sees a load beyond it.
          const std::vector<char> exact(text.begin(), text.end());
          ASSERT_EQ(is_utf8({exact.data(), exact.size()}), valid)
              << digits << " between " << start << before << " and " << after;
        }
      }
    }
  }
}

TEST(Utf8, ReplacesEachIllFormedSequenceOnce) {
  EXPECT_EQ(utf8_lossy("aé日😀"), "aé日😀");
  EXPECT_EQ(utf8_lossy("\xf0\x9f\x98z\xe2\x82"), "\ufffdz\ufffd");
  EXPECT_EQ(utf8_lossy("\xed\xa0\x80"), "\ufffd\ufffd\ufffd");
}

}  // namespace
}  // namespace kelbrant
