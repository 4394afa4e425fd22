#include "base/threads/computing_turn.h"

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "base/testing/test.h"
#include "base/threads/doorbell.h"
#include "base/threads/thread.h"

namespace kelbrant {
namespace {

TEST(ComputingTurn, GoesToOthersDuringAWait) {
  Slots caller(1);
  const ComputingTurn own(caller.wait());
  Doorbell begun;
  std::atomic<bool> is_done = false;
  const std::jthread other([&] {
    const ComputingTurn turn(caller.wait());
    begun.ring();
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    is_done = true;
  });
  begun.wait();
  ComputingTurn::renew();
  EXPECT_TRUE(is_done);
}

TEST(ComputingTurn, GoesToAThreadThatIsJoined) {
  Slots caller(1);
  const ComputingTurn own(caller.wait());
  Thread other("other", [&] { const ComputingTurn turn(caller.wait()); });
  other.join();
}

TEST(ComputingTurn, OfALongCallLetsNewOnesGoFirst) {
  Slots caller(1);
  const ComputingTurn own(caller.wait());
  std::atomic<bool> is_served = false;
  const std::jthread other([&] {
    const ComputingTurn turn(caller.wait());
    is_served = true;
  });
  EXPECT_TRUE(eventually([&] {
    ComputingTurn::renew();
    return is_served.load();
  }));
}

TEST(ComputingTurn, AfterAWaitComesBeforeManyOthers) {
  for (const char* others : {"new", "long"}) {
    Slots caller(1);
    const ComputingTurn own(caller.wait());
    std::atomic<int> served = 0;
    std::vector<std::jthread> calls;
    for (int i = 0; i < 30; ++i) {
      calls.emplace_back([&] {
        const Slots::Slot slot = caller.wait(others);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ++served;
      });
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(30));  // so that most of them wait
    ComputingTurn::pass_on();
    ComputingTurn::renew();
    EXPECT_LT(served, 20) << others;
    ComputingTurn::pass_on();
  }
}

TEST(ComputingTurn, OfALongCallStaysShort) {
  Slots caller(1);
  const ComputingTurn own(caller.wait());
  std::chrono::steady_clock::duration wait;
  for (int i = 0; i < 6; ++i) {
    std::atomic<bool> is_served = false;
    const auto began = std::chrono::steady_clock::now();
    const std::jthread newcomer([&] {
      const ComputingTurn turn(caller.wait());
      is_served = true;
    });
    while (!is_served) ComputingTurn::renew();
    wait = std::chrono::steady_clock::now() - began;
  }
  EXPECT_LT(wait, std::chrono::seconds(2));
}

}  // namespace
}  // namespace kelbrant
