// How many calls each method has had since the start, and how long they took to their response
// headers. Any thread may record and read; recording a known method takes no exclusive lock and
// allocates nothing.
//
// Callers can invent paths without end, so only served methods are sure of a row. Of the others the
// first 1,024 get one, if they are text of at most 256 bytes; the rest share "/kelbrant.v1.*".

#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/threads/mutex.h"

namespace kelbrant::edge {

// Whether the path belongs to the package whose calls are counted.
bool is_recordable(std::string_view path);

// Bucket i holds the calls of 2^i to 2^(i+1) - 1 microseconds; the first and last are open-ended.
inline constexpr size_t kLatencyBuckets = 28;

struct MethodSnapshot {
  std::array<uint64_t, kLatencyBuckets> buckets{};
  uint64_t count = 0;
  uint64_t total_us = 0;

  // The upper bound of the bucket that holds this quantile (0 to 1); 0 without calls.
  double percentile_ms(double quantile) const;
};

// The counters of one method.
class MethodMetrics {
 public:
  void record(std::chrono::nanoseconds elapsed);
  MethodSnapshot snapshot() const;

 private:
  // Threads are spread over stripes, so that they do not contend for the same cache line.
  struct alignas(64) Stripe {
    std::array<std::atomic<uint64_t>, kLatencyBuckets> buckets{};
    std::atomic<uint64_t> total_us = 0;
  };
  std::array<Stripe, 8> stripes_;
};

struct MethodStat {
  std::string method;
  uint64_t count = 0;
  double qps = 0;
  double p50_ms = 0;
  double p95_ms = 0;
  double p99_ms = 0;
  double mean_ms = 0;
};

struct RpcMetricsSnapshot {
  std::vector<MethodStat> methods;  // those that were called, by path
  uint64_t uptime_secs = 0;
  uint64_t total_requests = 0;
  double qps = 0;
};

class RpcMetrics {
 public:
  // The counters of a served method, which live as long as the registry.
  MethodMetrics& served(std::string_view path);

  // Does nothing unless the path is recordable.
  void record(std::string_view path, std::chrono::nanoseconds elapsed);

  RpcMetricsSnapshot snapshot() const;

 private:
  MethodMetrics* find(std::string_view path) REQUIRES_SHARED(mutex_);
  bool earns_row(std::string_view path) const REQUIRES_SHARED(mutex_);

  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  mutable SharedMutex mutex_;
  std::map<std::string, MethodMetrics, std::less<>> rows_ GUARDED_BY(mutex_);
  size_t unserved_rows_ GUARDED_BY(mutex_) = 0;
};

}  // namespace kelbrant::edge
