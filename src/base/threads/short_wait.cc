#include "base/threads/short_wait.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include <sched.h>

#include "base/threads/computing_turn.h"

namespace kelbrant {
namespace {

using std::chrono::steady_clock;

constexpr std::chrono::microseconds kShort(500);

thread_local bool last_wait_was_short = false;

int usable_cores() {
  cpu_set_t cores;
  return sched_getaffinity(0, sizeof cores, &cores) == 0 ? CPU_COUNT(&cores) : 1;
}

}  // namespace

ShortWait::ShortWait() : short_until_(steady_clock::now() + kShort) { ComputingTurn::pass_on(); }

ShortWait::~ShortWait() { last_wait_was_short = steady_clock::now() < short_until_; }

// With eight cores, all five threads that a write passes through may poll. The others are left to
// real work, however many threads wait. It yields, because the thread that it waits for may need
// this very core.
void ShortWait::poll(FunctionRef<bool()> condition, Instant deadline) const {
  if (!last_wait_was_short) return;
  static const int most_pollers = usable_cores() * 5 / 8;
  static std::atomic<int> pollers = 0;
  if (++pollers <= most_pollers) {
    const Instant end = std::min(short_until_, deadline);
    while (!condition() && steady_clock::now() < end) std::this_thread::yield();
  }
  --pollers;
}

}  // namespace kelbrant
