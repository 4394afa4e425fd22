// What requests teach about single elements: how often they are used, and which turns mattered when
// their session closed. Recording costs a lookup and no I/O; whoever owns the buffer flushes it to
// rows of this node now and then, and what was not flushed is lost with the process.

#pragma once

#include <cstdint>
#include <unordered_map>

#include "base/mutex.h"
#include "graph/error.h"
#include "graph/learning/access.h"
#include "graph/types.h"

namespace kelbrant::dream {

// Any thread may record and flush.
class StatsBuffer {
 public:
  void record_access(const graph::Uuid16& element, int64_t now_ms);

  // Does nothing unless the boost is positive.
  void record_promotion(const graph::Uuid16& element, float boost);

  // Each returns the number of rows written. A failure loses what it took.
  graph::Result<uint64_t> flush_accesses(const graph::Store& store, uint32_t shard);
  graph::Result<uint64_t> flush_promotions(const graph::Store& store, uint32_t shard);

 private:
  Mutex mutex_;
  std::unordered_map<graph::Uuid16, graph::ElementAccess> accesses_ GUARDED_BY(mutex_);
  std::unordered_map<graph::Uuid16, graph::ImportanceDelta> promotions_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::dream
