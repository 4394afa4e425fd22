#include "raft/doorbell.h"

#include <thread>

#include "base/testing/test.h"
#include "base/threads/thread.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;

// A sleeper that is forgotten hangs the test. Those who cannot pass a ring on stand among the
// others.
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
    // Most are asleep by then; one that is not takes the other way, which is as good.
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
