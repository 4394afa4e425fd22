#include "base/threads/doorbell.h"

#include "base/threads/short_wait.h"

namespace kelbrant {

void Doorbell::ring() {
  {
    const MutexLock lock(mutex_);
    has_rung_ = true;
  }
  changed_.notify_one();
}

bool Doorbell::wait_until(std::chrono::steady_clock::time_point deadline) {
  const ShortWait wait;
  wait.poll([this] { return has_rung_.load(); }, deadline);
  const MutexLock lock(mutex_);
  while (!has_rung_ && changed_.wait_until(mutex_, deadline)) {
  }
  return has_rung_;
}

}  // namespace kelbrant
