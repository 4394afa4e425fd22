#include "raft/mailbox.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include <sched.h>

#include "base/threads/mutex.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

// Waking a thread on an idle core takes a third as long as syncing a fast disk, and a write wakes
// every member's driver. So after a shorter wait than this, the driver polls for as long.
constexpr auto kShortWait = 250us;

int usable_cores() {
  cpu_set_t cores;
  return sched_getaffinity(0, sizeof cores, &cores) == 0 ? CPU_COUNT(&cores) : 1;
}

// Only some threads may poll at once, so that most cores are left to real work. They yield, since
// the apply thread that the driver has just woken may be waiting for this very core.
void poll(const std::atomic<bool>& flag, Instant until) {
  static const int most_pollers = (usable_cores() - 1) / 2;
  static std::atomic<int> pollers = 0;
  if (++pollers <= most_pollers) {
    while (!flag && steady_clock::now() < until) std::this_thread::yield();
  }
  --pollers;
}

}  // namespace

// No message is dropped under the lock: its reply's callback may post again, which would deadlock.
struct Inbox::Queue {
  Mutex mutex;
  CondVar filled;
  std::vector<DriverMsg> messages GUARDED_BY(mutex);
  bool closed GUARDED_BY(mutex) = false;
  std::atomic<bool> has_messages = false;
};

Result<> Inbox::send(DriverMsg message) const {
  // Keeps the queue alive: once the message is taken, its callback may destroy this inbox.
  std::shared_ptr<Queue> to_wake;
  {
    MutexLock lock(queue_->mutex);
    if (queue_->closed) return fail(DodError(DodError::Kind::kStopped));
    if (queue_->messages.empty()) to_wake = queue_;
    queue_->messages.push_back(std::move(message));
    queue_->has_messages = true;
  }
  if (to_wake) to_wake->filled.notify_one();
  return {};
}

Mailbox::Mailbox() : queue_(std::make_shared<Inbox::Queue>()) {}

void Mailbox::take(std::vector<DriverMsg>& messages, Instant deadline) {
  const Instant short_until = steady_clock::now() + kShortWait;
  if (last_wait_was_short_) poll(queue_->has_messages, std::min(short_until, deadline));

  MutexLock lock(queue_->mutex);
  while (queue_->messages.empty() && steady_clock::now() < deadline) {
    queue_->filled.wait_until(queue_->mutex, deadline);
  }
  messages.swap(queue_->messages);
  queue_->has_messages = false;
  last_wait_was_short_ = steady_clock::now() < short_until;
}

void Mailbox::close() {
  if (!queue_) return;
  std::vector<DriverMsg> dropped;
  MutexLock lock(queue_->mutex);
  queue_->closed = true;
  dropped.swap(queue_->messages);
}

}  // namespace kelbrant::raft
