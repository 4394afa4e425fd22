// Caches the answer to an expensive question that many clients repeat, such as how many rows a
// store holds. One thread at a time works it out, and then it is kept for ten times as long as that
// took: however many consoles and scrapers ask, they take up at most a tenth of one processor.
//
//   SharedAnswer<Counts> rows;
//   const Counts now = TRY(rows.get([&] { return count_all_cf_rows(store, shard); }));

#pragma once

#include <chrono>
#include <ctime>
#include <optional>
#include <type_traits>

#include "base/threads/mutex.h"

namespace kelbrant {

// Any thread may ask.
template <typename T>
class SharedAnswer {
 public:
  // `work_out` returns a `Result<T, …>`. Failures are not cached.
  template <typename WorkOut>
  std::invoke_result_t<WorkOut&> get(WorkOut&& work_out) EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    const auto begin = std::chrono::steady_clock::now();
    if (answer_ && begin < good_until_) return *answer_;
    const int64_t begin_cpu_ns = thread_cpu_ns();
    auto answer = work_out();
    if (!answer) return answer;
    answer_ = *answer;
    const auto end = std::chrono::steady_clock::now();
    good_until_ = thread_cpu_ns() - begin_cpu_ns < kCheapNs ? begin : end + 10 * (end - begin);
    return answer;
  }

 private:
  // An answer that costs less processor time is not cached. The elapsed time would not do: on a
  // busy machine, even a cheap answer takes long.
  static constexpr int64_t kCheapNs = 5'000'000;

  static int64_t thread_cpu_ns() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec * 1'000'000'000 + time.tv_nsec;
  }

  Mutex mutex_;
  std::optional<T> answer_ GUARDED_BY(mutex_);
  std::chrono::steady_clock::time_point good_until_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant
