#include "raft/mailbox.h"

#include "base/mutex.h"

namespace kelbrant::raft {

// Dropping a message runs its reply's callback, so none is dropped under the lock.
struct Inbox::Queue {
  Mutex mutex;
  CondVar filled;
  std::vector<DriverMsg> messages GUARDED_BY(mutex);
  bool closed GUARDED_BY(mutex) = false;
};

Result<> Inbox::send(DriverMsg message) const {
  bool was_empty = false;
  {
    MutexLock lock(queue_->mutex);
    if (queue_->closed) return fail(DodError(DodError::Kind::kStopped));
    was_empty = queue_->messages.empty();
    queue_->messages.push_back(std::move(message));
  }
  if (was_empty) queue_->filled.notify_one();
  return {};
}

Mailbox::Mailbox() : queue_(std::make_shared<Inbox::Queue>()) {}

void Mailbox::take(std::vector<DriverMsg>& messages, Instant deadline) {
  MutexLock lock(queue_->mutex);
  while (queue_->messages.empty() && std::chrono::steady_clock::now() < deadline) {
    queue_->filled.wait_until(queue_->mutex, deadline);
  }
  messages.swap(queue_->messages);
}

void Mailbox::close() {
  if (!queue_) return;
  std::vector<DriverMsg> dropped;
  MutexLock lock(queue_->mutex);
  queue_->closed = true;
  dropped.swap(queue_->messages);
}

}  // namespace kelbrant::raft
