#include "rivize/log/interval_syncer.h"

#include <utility>

namespace kelbrant::rivize {
namespace {

constexpr std::chrono::microseconds kDefaultInterval = std::chrono::milliseconds(128);

}  // namespace

IntervalSyncer::IntervalSyncer(std::chrono::microseconds interval)
    : thread_(
          "vesk-wal-sync",
          [this, interval] { run(interval.count() > 0 ? interval : kDefaultInterval); },
          "spawn wal sync thread") {}

IntervalSyncer::~IntervalSyncer() {
  MutexLock lock(mutex_);
  stopping_ = true;
  stop_requested_.notify_one();
}

void IntervalSyncer::watch(std::shared_ptr<LogFile> file) {
  MutexLock lock(mutex_);
  file_ = std::move(file);
}

void IntervalSyncer::run(std::chrono::microseconds interval) {
  MutexLock lock(mutex_);
  while (!stopping_) {
    if (stop_requested_.wait_for(mutex_, interval) || !file_) continue;
    const std::shared_ptr<LogFile> file = file_;
    MutexUnlock unlock(mutex_);
    (void)file->sync_by_interval();  // a failure poisons
  }
}

}  // namespace kelbrant::rivize
