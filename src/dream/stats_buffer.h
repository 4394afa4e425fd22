// What requests teach about single elements: how often they are used, and which turns mattered when
// their session closed. Recording costs a lookup and no I/O; a flush hands the promotions to rows
// of this node. What was not flushed is lost with the process.

#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "base/mutex.h"
#include "graph/error.h"
#include "graph/learning/access.h"
#include "graph/types.h"

namespace kelbrant::dream {

// Any thread may record and flush.
class StatsBuffer {
 public:
  struct Access {
    uint64_t count = 0;
    int64_t last_ms = 0;
  };

  void record_access(const graph::Uuid16& element, int64_t now_ms);

  // Does nothing unless the boost is positive.
  void record_promotion(const graph::Uuid16& element, float boost);
  std::vector<graph::ImportanceDelta> drain_promotions();

  // Returns the number of rows written. A failure loses what it took.
  graph::Result<uint64_t> flush_promotions(const graph::Store& store, uint32_t shard);

 private:
  Mutex accesses_mutex_;
  std::unordered_map<graph::Uuid16, Access> accesses_ GUARDED_BY(accesses_mutex_);

  Mutex promotions_mutex_;
  std::unordered_map<graph::Uuid16, float> promotions_ GUARDED_BY(promotions_mutex_);
};

}  // namespace kelbrant::dream
