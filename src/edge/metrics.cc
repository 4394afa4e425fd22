#include "edge/metrics.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/text/utf8.h"

namespace kelbrant::edge {
namespace {

constexpr std::string_view kPackagePrefix = "/kelbrant.v1.";
constexpr std::string_view kSharedRow = "/kelbrant.v1.*";
constexpr size_t kMaxUnservedRows = 1024;
constexpr size_t kMaxUnservedPathSize = 256;
constexpr auto kRelaxed = std::memory_order_relaxed;

size_t thread_number() {
  static std::atomic<size_t> next = 0;
  thread_local const size_t own = next.fetch_add(1, kRelaxed);
  return own;
}

}  // namespace

bool is_recordable(std::string_view path) { return path.starts_with(kPackagePrefix); }

double MethodSnapshot::percentile_ms(double quantile) const {
  if (count == 0) return 0;
  const auto target = std::clamp<uint64_t>(std::ceil(quantile * count), 1, count);
  size_t bucket = 0;
  for (uint64_t seen = buckets[0]; seen < target && bucket + 1 < kLatencyBuckets;) {
    seen += buckets[++bucket];
  }
  return (uint64_t{2} << bucket) / 1000.0;
}

void MethodMetrics::record(std::chrono::nanoseconds elapsed) {
  const uint64_t us = std::max<int64_t>(elapsed.count() / 1000, 0);
  const size_t bucket = std::min<size_t>(std::bit_width(us | 1), kLatencyBuckets) - 1;
  Stripe& stripe = stripes_[thread_number() % stripes_.size()];
  stripe.buckets[bucket].fetch_add(1, kRelaxed);
  stripe.total_us.fetch_add(us, kRelaxed);
}

MethodSnapshot MethodMetrics::snapshot() const {
  MethodSnapshot sum;
  for (const Stripe& stripe : stripes_) {
    for (size_t i = 0; i < kLatencyBuckets; ++i) {
      const uint64_t calls = stripe.buckets[i].load(kRelaxed);
      sum.buckets[i] += calls;
      sum.count += calls;
    }
    sum.total_us += stripe.total_us.load(kRelaxed);
  }
  return sum;
}

MethodMetrics& RpcMetrics::served(std::string_view path) {
  WriteLock lock(mutex_);
  return rows_[std::string(path)];
}

bool RpcMetrics::earns_row(std::string_view path) const {
  return unserved_rows_ < kMaxUnservedRows && path.size() <= kMaxUnservedPathSize &&
         path != kSharedRow && is_utf8(path);
}

MethodMetrics* RpcMetrics::find(std::string_view path) {
  auto row = rows_.find(path);
  if (row == rows_.end() && !earns_row(path)) row = rows_.find(kSharedRow);
  return row == rows_.end() ? nullptr : &row->second;
}

void RpcMetrics::record(std::string_view path, std::chrono::nanoseconds elapsed) {
  if (!is_recordable(path)) return;
  {
    ReadLock lock(mutex_);
    if (MethodMetrics* row = find(path)) return row->record(elapsed);
  }
  WriteLock lock(mutex_);
  if (MethodMetrics* row = find(path)) return row->record(elapsed);
  const bool own_row = earns_row(path);
  unserved_rows_ += own_row;
  rows_[std::string(own_row ? path : kSharedRow)].record(elapsed);
}

RpcMetricsSnapshot RpcMetrics::snapshot() const {
  RpcMetricsSnapshot all;
  all.uptime_secs = (std::chrono::steady_clock::now() - start_) / std::chrono::seconds(1);
  const double seconds = std::max<uint64_t>(all.uptime_secs, 1);
  ReadLock lock(mutex_);
  for (const auto& [path, counters] : rows_) {
    const MethodSnapshot calls = counters.snapshot();
    if (calls.count == 0) continue;
    all.methods.push_back({.method = path,
                           .count = calls.count,
                           .qps = calls.count / seconds,
                           .p50_ms = calls.percentile_ms(0.5),
                           .p95_ms = calls.percentile_ms(0.95),
                           .p99_ms = calls.percentile_ms(0.99),
                           .mean_ms = static_cast<double>(calls.total_us) / calls.count / 1000});
    all.total_requests += calls.count;
  }
  all.qps = all.total_requests / seconds;
  return all;
}

}  // namespace kelbrant::edge
