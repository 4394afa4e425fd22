#include "base/threads/periodic_thread.h"

#include <atomic>
#include <semaphore>

#include "base/testing/test.h"

namespace kelbrant {
namespace {

using namespace std::chrono_literals;

TEST(PeriodicThread, RepeatsItsPassUntilItSaysSoOrIsDestroyed) {
  std::atomic<int> passes = 0;
  std::binary_semaphore third(0);
  {
    const PeriodicThread finite("finite", [&]() -> std::optional<std::chrono::nanoseconds> {
      if (++passes < 3) return 1ms;
      third.release();
      return std::nullopt;
    });
    third.acquire();
  }
  EXPECT_EQ(passes, 3);

  std::binary_semaphore begun(0);
  const PeriodicThread endless("endless", [&] {
    begun.release();
    return 24h;
  });
  begun.acquire();
}

}  // namespace
}  // namespace kelbrant
