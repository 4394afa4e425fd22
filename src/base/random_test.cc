#include "base/random.h"

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(Random, ASeedGivesThePublishedSequence) {
  Random random(1234567);
  EXPECT_EQ(random.next(), 6457827717110365317);
  EXPECT_EQ(random.next(), 3203168211198807973);
}

}  // namespace
}  // namespace kelbrant
