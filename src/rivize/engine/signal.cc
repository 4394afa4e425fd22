#include "rivize/engine/signal.h"

#include <ctime>
#include <ratio>

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace kelbrant::rivize {

// `std::atomic::wait` would do, but it yields the processor several times before it sleeps, and on
// a busy machine each yield can cost a whole time slice.
void Signal::sleep_during(uint32_t epoch, std::optional<std::chrono::nanoseconds> longest) {
  timespec timeout{};
  if (longest) {
    timeout.tv_sec = longest->count() / std::nano::den;
    timeout.tv_nsec = longest->count() % std::nano::den;
  }
  ::syscall(SYS_futex, &epoch_, FUTEX_WAIT_PRIVATE, epoch, longest ? &timeout : nullptr);
}

void Signal::wake(int threads) {
  ++epoch_;
  ::syscall(SYS_futex, &epoch_, FUTEX_WAKE_PRIVATE, threads);
}

}  // namespace kelbrant::rivize
