#include "raft/doorbell.h"

#include <thread>

#include "base/testing/test.h"
#include "base/threads/thread.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;

// A sleeper that is not woken hangs the test. Some have a timeout, and so cannot wake others.
TEST(Doorbell, AChainReachesEverySleeperWhoeverElseHasLeft) {
  for (int count = 0; count <= 24; ++count) {
    Doorbell::List bells;
    std::vector<Thread> waiters;
    for (int i = 0; i < count; ++i) {
      const auto bell = bells.emplace_back(std::make_shared<Doorbell>());
      if (i % 5 == 0) {
        EXPECT_FALSE(bell->wait_for(0ms));
      } else {
        waiters.emplace_back("waiter", [bell] { bell->wait(); });
      }
    }
    // Most are asleep by then; one that is not is rung directly, which is as good.
    std::this_thread::sleep_for(2ms);
    {
      const Doorbell::Chain chain;
      for (const auto& bell : bells) Doorbell::ring(bell);
    }
    waiters.clear();
    for (const auto& bell : bells) EXPECT_TRUE(bell->wait_for(0ms));
  }
}

}  // namespace
}  // namespace kelbrant::raft
