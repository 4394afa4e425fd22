#include "base/fair_queue.h"

#include <string>

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(FairQueue, ServesThoseFirstWhoHaveTakenLeast) {
  FairQueue<std::string> queue;
  for (const char* item : {"a1", "a2", "a3", "b1", "b2"}) queue.push({item, 1}, item);
  std::string served;
  while (!queue.empty()) {
    const std::string item = queue.pop();
    served += item + ' ';
    queue.charge(item.substr(0, 1), item == "a1" ? 50 : 10);
    if (item == "b1") queue.push("c", "c1");
  }
  EXPECT_EQ(served, "a1 b1 c1 b2 a2 a3 ");
}

TEST(FairQueue, NoStreamOfNewcomersKeepsOthersOut) {
  FairQueue<int> queue;
  queue.push("late", 0);
  int newcomers = 0;
  const auto come = [&] {
    ++newcomers;
    queue.push(std::to_string(newcomers), newcomers);
  };
  come();
  queue.charge("late", 1000);
  while (const int served = queue.pop()) {
    ASSERT_LT(newcomers, 500);
    come();
    queue.charge(std::to_string(served), 10);
  }
  EXPECT_GT(newcomers, 50);
}

}  // namespace
}  // namespace kelbrant
