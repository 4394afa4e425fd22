#include "inference/remote/restraint.h"

#include <chrono>
#include <limits>

#include "base/testing/test.h"
#include "base/threads/computing_turn.h"
#include "base/threads/thread.h"

namespace kelbrant::inference {
namespace {

using Outcome = Governor::Outcome;
using Use = Governor::Use;

// Whether there is a place for one more, which it then has.
bool may_enter(Governor& governor, Use use) {
  std::stop_source stop;
  stop.request_stop();
  return governor.enter(use, stop.get_token()).has_value();
}

TEST(Governor, HalvesOnceForTheRequestsThatFailTogether) {
  Governor governor(8);
  std::vector<Governor::Slot> slots;
  for (int i = 0; i < 8; ++i) slots.push_back(*governor.enter(Use::kSearch, {}));
  for (const Governor::Slot slot : slots) governor.leave(slot, Outcome::kOverloaded);

  // Four may enter now, and a fifth only once one of them has left.
  slots.clear();
  for (int i = 0; i < 4; ++i) slots.push_back(*governor.enter(Use::kSearch, {}));
  EXPECT_FALSE(may_enter(governor, Use::kSearch));
  for (const Governor::Slot slot : slots) governor.leave(slot, Outcome::kServed);

  // As many successes as the limit have raised it.
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(may_enter(governor, Use::kSearch));
  EXPECT_FALSE(may_enter(governor, Use::kSearch));
}

TEST(Governor, KeepsAPlaceForSearches) {
  for (const Use use : {Use::kChat, Use::kBackground}) {
    Governor governor(3);
    EXPECT_TRUE(may_enter(governor, use) && may_enter(governor, use));
    EXPECT_FALSE(may_enter(governor, use));
    EXPECT_TRUE(may_enter(governor, Use::kSearch));

    Governor narrow(1);
    EXPECT_TRUE(may_enter(narrow, use));
  }
}

TEST(Governor, LetsEverybodyHaveATurn) {
  Governor governor(1);
  const Governor::Slot held = *governor.enter(Use::kBackground, {});
  Mutex mutex;
  std::string order;
  std::vector<Thread> waiting;
  const auto wait_as = [&](char name, Use use, Slots& caller) {
    waiting.emplace_back("caller", [&, name, use] {
      const ComputingTurn turn(caller.wait());
      const Governor::Slot slot = *governor.enter(use, {});
      {
        const MutexLock lock(mutex);
        order += name;
      }
      governor.leave(slot, Outcome::kServed);
    });
    ASSERT_TRUE(eventually([&] { return governor.waiting() == waiting.size(); }));
  };
  Slots ada(20);
  Slots bob(1);
  wait_as('-', Use::kBackground, bob);
  wait_as('c', Use::kChat, ada);
  for (int i = 0; i < 10; ++i) wait_as('a', Use::kSearch, ada);
  wait_as('b', Use::kSearch, bob);
  governor.leave(held, Outcome::kServed);
  waiting.clear();
  EXPECT_EQ(order, "abaaaaaa-caaa");
}

TEST(RatePacer, KeepsToItsRates) {
  RatePacer pacer;
  const RatePacer::Time start = std::chrono::steady_clock::now();
  const pb::RateLimits five{.requests_per_sec = 5};
  int started = 0;
  for (int ms = 0; ms < 2000; ++ms) {
    if (!pacer.try_start(five, start + std::chrono::milliseconds(ms))) ++started;
  }
  EXPECT_EQ(started, 10);

  const pb::RateLimits tokens{.tokens_per_min = 600};
  const RatePacer::Time later = start + std::chrono::minutes(1);
  EXPECT_FALSE(pacer.try_start(tokens, later));
  pacer.charge_tokens(tokens, 100, later);
  EXPECT_EQ(pacer.try_start(tokens, later), later + std::chrono::seconds(10));
  pacer.charge_tokens(tokens, std::numeric_limits<uint64_t>::max(), later);
  EXPECT_LT(pacer.try_start(tokens, later), later + std::chrono::minutes(11));
}

}  // namespace
}  // namespace kelbrant::inference
