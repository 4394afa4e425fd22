// Counters and reference counts that threads change without contending for a cache line.

#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

namespace kelbrant::rivize {

inline constexpr size_t kCacheLine = 64;
inline constexpr size_t kStripeCount = 32;

// Threads take the stripes in turn, so few of those that run at once share one.
inline size_t stripe_of_this_thread() {
  static std::atomic<size_t> threads = 0;
  thread_local const size_t stripe = threads++ % kStripeCount;
  return stripe;
}

class StripedCounter {
 public:
  void increment() {
    stripes_[stripe_of_this_thread()].count.fetch_add(1, std::memory_order_relaxed);
  }

  uint64_t sum() const {
    uint64_t sum = 0;
    for (const Stripe& stripe : stripes_) sum += stripe.count.load(std::memory_order_relaxed);
    return sum;
  }

 private:
  struct alignas(kCacheLine) Stripe {
    std::atomic<uint64_t> count = 0;
  };
  std::array<Stripe, kStripeCount> stripes_;
};

// The same object with a reference count of its own: copies do not touch the count of `shared`.
template <typename T>
std::shared_ptr<T> with_own_count(std::shared_ptr<T> shared) {
  struct alignas(kCacheLine) Holder {
    std::shared_ptr<T> shared;
  };
  T* const object = shared.get();
  return {std::make_shared<Holder>(Holder{std::move(shared)}), object};
}

}  // namespace kelbrant::rivize
