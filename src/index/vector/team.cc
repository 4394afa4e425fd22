#include "index/vector/team.h"

#include <algorithm>

namespace kelbrant::index {

Team::Team(size_t size) {
  for (size_t member = 1; member < size; ++member) {
    auto thread = Thread::try_start("kelbrant-hnsw-build", [this, member] { run(member); });
    if (!thread) return;  // those that run do the work
    threads_.push_back(*std::move(thread));
  }
}

Team::~Team() {
  {
    const MutexLock lock(mutex_);
    is_over_ = true;
  }
  changed_.notify_all();
}

void Team::each(size_t count, Work work) {
  if (count < 2 || threads_.empty()) {
    for (size_t item = 0; item < count; ++item) work(item, 0);
    return;
  }
  next_ = 0;
  {
    const MutexLock lock(mutex_);
    work_ = &work;
    count_ = count;
    ++tasks_;
  }
  changed_.notify_all();
  help(work, count, 0);
  // On a busy machine, some threads may not even have woken up. It does not wait for them.
  const MutexLock lock(mutex_);
  work_ = nullptr;
  while (busy_ > 0) changed_.wait(mutex_);
}

void Team::run(size_t member) {
  size_t last_task = 0;
  while (true) {
    const Work* work = nullptr;
    size_t count = 0;
    {
      const MutexLock lock(mutex_);
      while (!is_over_ && (work_ == nullptr || tasks_ == last_task)) changed_.wait(mutex_);
      if (is_over_) return;
      last_task = tasks_;
      work = work_;
      count = count_;
      ++busy_;
    }
    help(*work, count, member);
    const MutexLock lock(mutex_);
    if (--busy_ == 0) changed_.notify_all();
  }
}

void Team::help(const Work& work, size_t count, size_t member) {
  while (true) {
    const size_t item = next_.fetch_add(1, std::memory_order_relaxed);
    if (item >= count) return;
    work(item, member);
  }
}

}  // namespace kelbrant::index
