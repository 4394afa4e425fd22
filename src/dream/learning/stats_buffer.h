// What requests teach about single elements: how often they are used, and which turns mattered when
// their session closed. Recording costs a lookup and no I/O; whoever owns the buffer flushes it to
// rows of this node now and then, and what was not flushed is lost with the process.

#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/threads/mutex.h"
#include "dream/learning/counter_map.h"
#include "graph/learning/access.h"
#include "graph/types.h"

namespace kelbrant::dream {

// Any thread may record and flush.
class StatsBuffer {
 public:
  // An element that is listed twice counts twice.
  void record_accesses(std::span<const graph::Uuid16> elements, int64_t now_ms);

  // Does nothing unless the boost is positive.
  void record_promotion(const graph::Uuid16& element, float boost);

  std::vector<graph::ElementAccess> drain_accesses();

  // They must be of one group. Returns the number of rows written. A failure loses what it took.
  Result<uint64_t> flush_promotions(const graph::Store& store, uint32_t shard,
                                    const graph::GroupDigest& group);

 private:
  struct Use {
    uint64_t count = 0;
    int64_t last_ms = 0;
  };

  Mutex mutex_;
  CounterMap<graph::Uuid16, Use> accesses_ GUARDED_BY(mutex_);
  CounterMap<graph::Uuid16, float> boosts_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::dream
