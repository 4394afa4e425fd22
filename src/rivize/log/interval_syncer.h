// The thread that syncs a log in `Interval` mode.

#pragma once

#include <chrono>
#include <memory>

#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "rivize/log/log_file.h"

namespace kelbrant::rivize {

class IntervalSyncer {
 public:
  explicit IntervalSyncer(std::chrono::microseconds interval);
  ~IntervalSyncer();

  // From now on this file is the one to sync.
  void watch(std::shared_ptr<LogFile> file);

 private:
  void run(std::chrono::microseconds interval);

  Mutex mutex_;
  CondVar stop_requested_;
  bool stopping_ GUARDED_BY(mutex_) = false;
  std::shared_ptr<LogFile> file_ GUARDED_BY(mutex_);
  Thread thread_;
};

}  // namespace kelbrant::rivize
