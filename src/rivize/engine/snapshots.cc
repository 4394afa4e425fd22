#include "rivize/engine/snapshots.h"

#include <algorithm>

namespace kelbrant::rivize {

Snapshot::Snapshot(Snapshots& registry) : stripe_(registry.stripes_[stripe_of_this_thread()]) {
  MutexLock lock(stripe_.mutex);
  seq_ = registry.visible_seq_;
  if (stripe_.held.empty() || stripe_.held.back().seq != seq_) stripe_.held.push_back({seq_, 0});
  ++stripe_.held.back().count;
}

Snapshot::~Snapshot() {
  MutexLock lock(stripe_.mutex);
  const auto holders = std::ranges::lower_bound(stripe_.held, seq_, {}, &Holders::seq);
  if (--holders->count == 0) stripe_.held.erase(holders);
}

// The visible sequence is read first. A snapshot that this walk misses reads it later, under the
// lock of its stripe, and so is no older.
uint64_t Snapshots::oldest() {
  uint64_t oldest = visible_seq_;
  for (Stripe& stripe : stripes_) {
    MutexLock lock(stripe.mutex);
    if (!stripe.held.empty()) oldest = std::min(oldest, stripe.held.front().seq);
  }
  return oldest;
}

}  // namespace kelbrant::rivize
