// From which nodes, and by which edges, one has walked lately and found the rows of all those edges
// in order. Whoever walks there again need only check the edges whose rows have been written since
// (`Txn::may_differ`).
//
// Any thread may use it. It forgets some of the walks when there are too many.

#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <unordered_map>

#include "base/threads/mutex.h"
#include "rivize/txn.h"

namespace kelbrant::storage {

class CheckedWalks {
 public:
  explicit CheckedWalks(uint64_t max_bytes)
      : max_per_stripe_(std::max<uint64_t>(max_bytes / kStripes / kBytesPerWalk, 1)) {}

  // The moment at which the walk with this hash was found in order, if it was.
  std::optional<rivize::Moment> find(uint64_t walk) const {
    const Stripe& stripe = stripes_[walk % kStripes];
    const MutexLock lock(stripe.mutex);
    const auto found = stripe.moments.find(walk);
    return found == stripe.moments.end() ? std::nullopt : std::optional(found->second);
  }

  void add(uint64_t walk, rivize::Moment moment) {
    Stripe& stripe = stripes_[walk % kStripes];
    const MutexLock lock(stripe.mutex);
    if (stripe.moments.size() >= max_per_stripe_) stripe.moments.clear();
    stripe.moments.insert_or_assign(walk, moment);
  }

 private:
  static constexpr size_t kStripes = 64;
  static constexpr uint64_t kBytesPerWalk = 48;

  struct alignas(64) Stripe {
    mutable Mutex mutex;
    std::unordered_map<uint64_t, rivize::Moment> moments GUARDED_BY(mutex);
  };

  const uint64_t max_per_stripe_;
  std::array<Stripe, kStripes> stripes_;
};

}  // namespace kelbrant::storage
