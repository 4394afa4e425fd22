// Limits each caller to a number of requests a second, after a first burst (a token bucket). The
// buckets live in memory only: a restart refills them.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/threads/mutex.h"

namespace kelbrant::authz {

// Any thread may use it.
class RateLimiter {
 public:
  RateLimiter(uint32_t burst, double per_second)
      : capacity_(burst), per_us_(per_second / 1'000'000) {}

  // Nothing if the request may go on, else the milliseconds to wait. The time is that of any clock,
  // which may also jump.
  std::optional<uint64_t> check(std::string_view caller, int64_t now_us) EXCLUDES(mutex_);

 private:
  // At this many callers, those whose bucket is full are dropped, which changes nothing for them.
  // If none is full, all are dropped.
  static constexpr size_t kMaxCallers = 100'000;

  struct Bucket {
    double tokens;
    int64_t filled_at_us;
  };

  double tokens_at(const Bucket& bucket, int64_t now_us) const;
  void forget_idle(int64_t now_us) REQUIRES(mutex_);

  const double capacity_;
  const double per_us_;
  Mutex mutex_;
  std::unordered_map<std::string, Bucket> buckets_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::authz
