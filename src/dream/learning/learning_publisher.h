// Turns what this node has learned from its searches (its own rows, and the weights in memory) into
// what searches read on every replica: how often one element follows another, how strongly nodes
// belong together, and each group's fusion weights.
//
//   LearningPublisher learned(*engine, learning);
//   TRY(learned.materialize_pas());
//
// Only a shard's leader may do it, for its replicas do not agree on what they have learned. Each
// pass commits what differs from the stored values, in batches of a bounded size, and returns the
// number of effects; after a failure, the next pass goes on from there.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>

#include "base/clock.h"
#include "dream/learning/search_learning.h"
#include "exec/engine.h"

namespace kelbrant::dream {

// The least weight of a pair for an edge to be written.
struct HebbianThresholds {
  float adjacent_min = 0.15F;   // on the edge that joins the two already
  float similar_to_min = 0.5F;  // a new one between them
};

// One thread at a time.
class LearningPublisher {
 public:
  // The engine and the clock outlive it. Without `learning` there are no fusion weights.
  explicit LearningPublisher(exec::Engine& engine,
                             std::shared_ptr<SearchLearning> learning = nullptr,
                             HebbianThresholds thresholds = {},
                             const Clock& clock = Clock::system());

  Result<uint64_t> materialize_pas();

  // Nodes of one tag that are often found together get an edge `SIMILAR_TO`, or a weight on the
  // edge that they have. A pair that is too weak for either is forgotten. A pass whose time is up
  // before it has seen all pairs leaves the others to the next.
  Result<uint64_t> materialize_hebbian(
      std::chrono::steady_clock::duration at_most = std::chrono::steady_clock::duration::max());

  Result<uint64_t> materialize_fusion();

  // The groups whose weights the next `materialize_fusion` will write.
  uint64_t fusion_groups() const;

 private:
  class Pairs;

  template <typename Planned, typename Add>
  Result<uint64_t> commit(std::span<const Planned> planned, Add add);

  exec::Engine& engine_;
  const std::shared_ptr<SearchLearning> learning_;  // may be null
  const HebbianThresholds thresholds_;
  const Clock& clock_;
  std::optional<rivize::Moment> published_at_;  // all transitions counted before are replicated
  Bytes judged_up_to_;  // the key of the last pair that was looked at; empty if all were
  uint64_t last_fusion_step_ = 0;
  std::unordered_map<std::string, graph::fusion::Vector> materialized_;  // of each group
};

}  // namespace kelbrant::dream
