#include "base/threads/turns.h"

#include <atomic>
#include <thread>
#include <vector>

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(Turns, ComeOneAfterAnotherForEachThing) {
  Turns turns;
  const Turns::Turn elsewhere(turns, "other");
  std::atomic<int> working = 0;
  int done = 0;
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 8; ++thread) {
      threads.emplace_back([&] {
        for (int i = 0; i < 500; ++i) {
          const Turns::Turn turn(turns, "same");
          EXPECT_EQ(++working, 1);
          ++done;
          --working;
        }
      });
    }
  }
  EXPECT_EQ(done, 8 * 500);
}

}  // namespace
}  // namespace kelbrant
