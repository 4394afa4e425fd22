#include "authz/rate_limiter.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace kelbrant::authz {

double RateLimiter::tokens_at(const Bucket& bucket, int64_t now_us) const {
  const double elapsed_us =
      std::max(0.0, static_cast<double>(now_us) - static_cast<double>(bucket.filled_at_us));
  return std::min(capacity_, bucket.tokens + per_us_ * elapsed_us);
}

void RateLimiter::forget_idle(int64_t now_us) {
  std::erase_if(buckets_,
                [&](const auto& entry) { return tokens_at(entry.second, now_us) >= capacity_; });
  if (buckets_.size() >= kMaxCallers) buckets_.clear();
}

std::optional<uint64_t> RateLimiter::check(std::string_view caller, int64_t now_us) {
  const MutexLock lock(mutex_);
  std::string key(caller);
  if (buckets_.size() >= kMaxCallers && !buckets_.contains(key)) forget_idle(now_us);
  Bucket& bucket = buckets_.try_emplace(std::move(key), Bucket{capacity_, now_us}).first->second;
  bucket = {tokens_at(bucket, now_us), now_us};
  if (bucket.tokens >= 1) {
    --bucket.tokens;
    return std::nullopt;
  }
  constexpr auto kNever = std::numeric_limits<uint64_t>::max();
  if (per_us_ <= 0) return kNever;
  const double wait_ms = std::ceil((1 - bucket.tokens) / per_us_ / 1000);
  return wait_ms < 0x1p64 ? static_cast<uint64_t>(wait_ms) : kNever;
}

}  // namespace kelbrant::authz
