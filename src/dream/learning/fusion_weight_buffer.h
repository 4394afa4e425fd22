// Learns how much each component of a score is worth to a group (graph/learning/fusion.h): a result
// that is rated useful pulls the weights towards the components in which it scored high. Reading a
// result does not count as a rating, since clients read them all. The raw weights live in memory;
// learning_publisher.h stores them for searches to read.

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/recent_map.h"
#include "base/threads/mutex.h"
#include "dream/learning/uuid_pair.h"
#include "graph/learning/fusion.h"
#include "graph/types.h"

namespace kelbrant::dream {

// Any thread may use it.
class FusionWeightBuffer {
 public:
  // What an element has scored.
  using Retrieval = std::pair<graph::Uuid16, graph::fusion::Vector>;

  // Remembers them, so that they can be rated. The latest 100,000 are kept.
  void record_retrievals(std::string_view group_id, std::span<const Retrieval> found);

  // False if the retrieval is not remembered.
  bool feedback(std::string_view group_id, const graph::Uuid16& element, bool useful,
                float learning_rate);

  // The raw weights of the groups that have learned something after the given step, and the number
  // of the last step. Steps count from 1.
  struct Learned {
    std::vector<std::pair<std::string, graph::fusion::Vector>> groups;
    uint64_t last_step = 0;
  };
  Learned learned_since(uint64_t step) const;

 private:
  struct Weights {
    graph::fusion::Vector logits{};
    uint64_t last_step = 0;
  };

  mutable Mutex mutex_;
  // By the digest of the group and the element.
  RecentMap<UuidPair, graph::fusion::Vector, UuidPairHash> retrievals_ GUARDED_BY(mutex_){100'000};
  std::unordered_map<std::string, Weights> weights_ GUARDED_BY(mutex_);
  uint64_t last_step_ GUARDED_BY(mutex_) = 0;
};

}  // namespace kelbrant::dream
