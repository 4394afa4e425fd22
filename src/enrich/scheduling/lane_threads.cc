#include "enrich/scheduling/lane_threads.h"

#include <algorithm>

namespace kelbrant::enrich {

LaneThreads::~LaneThreads() {
  {
    const MutexLock lock(mutex_);
    stops_ = true;
  }
  changed_.notify_all();
}

void LaneThreads::run(size_t units, FunctionRef<void(size_t)> work) {
  const size_t helpers = std::min(units, count_) - (units > 0 ? 1 : 0);
  while (threads_.size() < helpers) {
    threads_.emplace_back("kelbrant-enrich-lane", [this] { serve(); });
  }
  List list(units, work);
  if (helpers > 0) {
    {
      const MutexLock lock(mutex_);
      list_ = &list;
      ++lists_;
    }
    changed_.notify_all();
  }
  list.help();

  const MutexLock lock(mutex_);
  list_ = nullptr;
  while (busy_ > 0) changed_.wait(mutex_);
}

void LaneThreads::serve() {
  const MutexLock lock(mutex_);
  for (uint64_t served = 0;;) {
    while (!stops_ && (!list_ || served == lists_)) changed_.wait(mutex_);
    if (stops_) return;
    List& list = *list_;
    served = lists_;
    ++busy_;
    {
      const MutexUnlock unlock(mutex_);
      list.help();
    }
    --busy_;
    changed_.notify_all();
  }
}

}  // namespace kelbrant::enrich
