#include "base/threads/slots.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(Slots, AreRefusedOrWaitedForInTurn) {
  Slots slots(1);
  Slots::Slot first = slots.take();
  ASSERT_TRUE(first);
  EXPECT_FALSE(slots.take());

  Mutex mutex;
  std::vector<std::string> served;
  std::vector<std::jthread> threads;
  const auto ask = [&](const std::string& group) {
    threads.emplace_back([&, group] {
      const Slots::Slot slot = slots.wait(group);
      const MutexLock lock(mutex);
      served.push_back(group);
    });
  };
  for (int i = 0; i < 5; ++i) ask("greedy");
  // If some are later than that, the other only goes earlier.
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  ask("other");
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  first.reset();
  for (std::jthread& thread : threads) thread.join();
  EXPECT_LE(std::ranges::find(served, "other") - served.begin(), 1);
  EXPECT_TRUE(slots.take());
}

}  // namespace
}  // namespace kelbrant
