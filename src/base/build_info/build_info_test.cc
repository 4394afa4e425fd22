#include "base/build_info/build_info.h"

#include "base/testing/test.h"

namespace kelbrant::build_info {
namespace {

TEST(BuildInfo, TheLineNamesVersionRevisionAndTime) {
  EXPECT_THAT(std::string(line()),
              testing::MatchesRegex(
                  std::string(version()) +
                  "@[0-9a-f]{12} built [0-9]{4}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2} UTC"));
}

}  // namespace
}  // namespace kelbrant::build_info
