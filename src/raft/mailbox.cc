#include "raft/mailbox.h"

#include <atomic>

#include "base/threads/mutex.h"
#include "base/threads/short_wait.h"

namespace kelbrant::raft {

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
    if (queue_->closed) return fail(Error(Error::Kind::kStopped));
    if (queue_->messages.empty()) to_wake = queue_;
    queue_->messages.push_back(std::move(message));
    queue_->has_messages = true;
  }
  if (to_wake) to_wake->filled.notify_one();
  return {};
}

Mailbox::Mailbox() : queue_(std::make_shared<Inbox::Queue>()) {}

void Mailbox::take(std::vector<DriverMsg>& messages, Instant deadline) {
  const ShortWait wait;
  wait.poll([this] { return queue_->has_messages.load(); }, deadline);

  MutexLock lock(queue_->mutex);
  while (queue_->messages.empty() && std::chrono::steady_clock::now() < deadline) {
    queue_->filled.wait_until(queue_->mutex, deadline);
  }
  messages.swap(queue_->messages);
  queue_->has_messages = false;
}

void Mailbox::close() {
  if (!queue_) return;
  std::vector<DriverMsg> dropped;
  MutexLock lock(queue_->mutex);
  queue_->closed = true;
  dropped.swap(queue_->messages);
}

}  // namespace kelbrant::raft
