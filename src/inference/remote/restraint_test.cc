#include "inference/remote/restraint.h"

#include <chrono>
#include <limits>

#include "base/testing/test.h"
#include "base/threads/thread.h"

namespace kelbrant::inference {
namespace {

using Outcome = Governor::Outcome;

TEST(Governor, HalvesOnceForTheRequestsThatFailTogether) {
  Governor governor(8);
  std::vector<Governor::Slot> slots;
  for (int i = 0; i < 8; ++i) slots.push_back(*governor.enter({}));
  for (const Governor::Slot slot : slots) governor.leave(slot, Outcome::kOverloaded);

  // Four may enter now, and a fifth only once one of them has left.
  slots.clear();
  for (int i = 0; i < 4; ++i) slots.push_back(*governor.enter({}));
  std::stop_source stop;
  stop.request_stop();
  EXPECT_FALSE(governor.enter({.stop = stop.get_token()}));
  for (const Governor::Slot slot : slots) governor.leave(slot, Outcome::kServed);

  // As many successes as the limit have raised it.
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(governor.enter({.stop = stop.get_token()}));
  EXPECT_FALSE(governor.enter({.stop = stop.get_token()}));
}

TEST(Governor, LetsTheUrgentGoFirst) {
  Governor governor(1);
  const Governor::Slot held = *governor.enter({});
  Mutex mutex;
  std::string order;
  const auto caller = [&](char name, bool urgent) {
    return Thread("caller", [&, name, urgent] {
      const auto slot = governor.enter({.urgent = urgent});
      {
        const MutexLock lock(mutex);
        order += name;
      }
      governor.leave(*slot, Outcome::kServed);
    });
  };
  {
    const Thread background = caller('b', false);
    ASSERT_TRUE(eventually([&] { return governor.waiting() == 1; }));
    const Thread urgent = caller('u', true);
    ASSERT_TRUE(eventually([&] { return governor.waiting() == 2; }));
    governor.leave(held, Outcome::kServed);
  }
  EXPECT_EQ(order, "ub");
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
