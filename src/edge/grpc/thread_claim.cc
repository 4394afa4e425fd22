#include "edge/grpc/thread_claim.h"

namespace kelbrant::edge {

bool ThreadClaim::ask(const std::shared_ptr<Account>& threads) {
  if (working_.held() == 0 && !working_.acquire(1)) return false;
  if (!thread_) {
    thread_.emplace(threads, 1, [this] { caller_.waker.wake(owner_.shared_from_this()); });
  }
  return granted_ = thread_->is_granted();
}

void ThreadClaim::release() {
  granted_ = false;
  thread_.reset();
  working_.release();
}

}  // namespace kelbrant::edge
