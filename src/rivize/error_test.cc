#include "rivize/error.h"

#include <utility>

#include "base/testing/test.h"

namespace kelbrant::rivize {
namespace {

TEST(Error, ABareCodeGivesItsKindWithoutADetail) {
  const std::pair<int32_t, std::string_view> cases[] = {
      {-1, "memory error: "},         {-3, "not found"},
      {-4, "io error: io error"},     {-7, "transaction conflict: "},
      {-9, "memory limit reached: "}, {-11, "unknown error: code -11"},
      {0, "unknown error: code 0"},   {5, "unknown error: code 5"},
  };
  for (const auto& [code, text] : cases) EXPECT_EQ(Error::from_code(code).message(), text);
}

}  // namespace
}  // namespace kelbrant::rivize
