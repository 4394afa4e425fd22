#include "base/threads/periodic_thread.h"

#include <utility>

namespace kelbrant {

PeriodicThread::PeriodicThread(std::string name, Pass pass, std::string_view on_failure)
    : pass_(std::move(pass)), thread_(std::move(name), [this] { run(); }, on_failure) {}

PeriodicThread::~PeriodicThread() {
  {
    const MutexLock lock(mutex_);
    stopping_ = true;
  }
  stop_.notify_all();
}

void PeriodicThread::run() {
  while (const auto wait = pass_()) {
    const auto next = std::chrono::steady_clock::now() + *wait;
    const MutexLock lock(mutex_);
    while (!stopping_ && stop_.wait_until(mutex_, next)) {
    }
    if (stopping_) return;
  }
}

}  // namespace kelbrant
