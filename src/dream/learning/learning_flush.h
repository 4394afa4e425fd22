// Moves what requests have taught a node into rows of its own (graph/learning/). Each of its shards
// gets what is about the elements that it holds, whether the node leads it or not.

#pragma once

#include <memory>
#include <vector>

#include "base/clock.h"
#include "dream/learning/search_learning.h"
#include "dream/learning/stats_buffer.h"
#include "exec/engine.h"

namespace kelbrant::dream {

struct LearningFlush {
  // A shard that fails loses its part: the buffers are emptied first.
  void run_once() const;

  std::vector<std::shared_ptr<exec::Engine>> shards;
  std::shared_ptr<StatsBuffer> stats;
  std::shared_ptr<SearchLearning> learning;
  const Clock& clock = Clock::system();
};

}  // namespace kelbrant::dream
