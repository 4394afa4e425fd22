// The sequences at which transactions read. Flushes and merges keep every version that one of them
// can see. Any thread may call anything; threads that take snapshots share no lock.

#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

#include "base/threads/mutex.h"
#include "rivize/common/readers.h"
#include "rivize/common/striped.h"

namespace kelbrant::rivize {

class Snapshots {
  struct Stripe;

 public:
  // Registered for as long as it exists. It must not outlive the registry.
  class Snapshot {
   public:
    explicit Snapshot(Snapshots& registry);
    ~Snapshot();
    Snapshot(const Snapshot&) = delete;
    Snapshot& operator=(const Snapshot&) = delete;

    uint64_t seq() const { return seq_; }

   private:
    Stripe& stripe_;
    uint64_t seq_;
  };

  explicit Snapshots(const std::atomic<uint64_t>& visible_seq) : visible_seq_(visible_seq) {}

  // All snapshots, present and future, are at one of these.
  Readers readers();

 private:
  struct Holders {
    uint64_t seq;
    uint64_t count;
  };

  struct alignas(kCacheLine) Stripe {
    Mutex mutex;
    std::vector<Holders> held GUARDED_BY(mutex);  // ascending
  };

  const std::atomic<uint64_t>& visible_seq_;
  std::array<Stripe, kStripeCount> stripes_;
};

using Snapshot = Snapshots::Snapshot;

}  // namespace kelbrant::rivize
