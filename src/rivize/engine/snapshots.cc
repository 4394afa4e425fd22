#include "rivize/engine/snapshots.h"

#include <algorithm>
#include <utility>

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
Readers Snapshots::readers() {
  const uint64_t visible = visible_seq_;
  std::vector<uint64_t> held;
  for (Stripe& stripe : stripes_) {
    MutexLock lock(stripe.mutex);
    for (const Holders& holders : stripe.held) held.push_back(holders.seq);
  }
  std::ranges::sort(held);
  return {std::move(held), visible};
}

}  // namespace kelbrant::rivize
