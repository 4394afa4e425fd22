#include "base/threads/shared_answer.h"

#include <string>

#include "base/result.h"
#include "base/testing/test.h"

namespace kelbrant {
namespace {

using Answer = Result<int, std::string>;

class SharedAnswerTest : public testing::Test {
 protected:
  // The answer to the n-th question is n, after this much work of the processor.
  Answer ask(std::chrono::milliseconds work = {}) {
    return answer_.get([&]() -> Answer {
      const std::clock_t end = std::clock() + work.count() * CLOCKS_PER_SEC / 1000;
      while (std::clock() < end) {
      }
      return ++asked_;
    });
  }

  SharedAnswer<int> answer_;
  int asked_ = 0;
};

TEST_F(SharedAnswerTest, IsNewAsLongAsItIsCheap) {
  EXPECT_EQ(ask(), 1);
  EXPECT_EQ(ask(), 2);
}

TEST_F(SharedAnswerTest, IsGivenAgainIfItWasCostly) {
  EXPECT_EQ(ask(std::chrono::milliseconds(300)), 1);
  EXPECT_EQ(ask(), 1);
}

TEST_F(SharedAnswerTest, KeepsNoFailure) {
  EXPECT_EQ(answer_.get([]() -> Answer { return fail(std::string("broken")); }),
            Answer(fail(std::string("broken"))));
  EXPECT_EQ(ask(), 1);
}

}  // namespace
}  // namespace kelbrant
