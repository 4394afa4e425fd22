// Remembers for which nodes the incidence summary was last found to agree with the node's rows.
// While that is still the stored one, the rows need not be read again. On a busy node, reading them
// would make every new edge cost as much as all the edges before it.
//
// Each shard has one, which its apply thread shares with the threads that run preflight checks.
// Call `forget_all` when rows change in another way than through the state machine. What is
// remembered never changes what a batch does or what it is charged.

#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/threads/mutex.h"
#include "graph/types.h"

namespace kelbrant::graph {

class IncidenceMemory {
 public:
  bool knows(const Uuid16& node, const keys::EndpointSummary& summary) const;
  void remember(const Uuid16& node, const keys::EndpointSummary& summary);

  // To be called when a node's summary and its rows have changed together. If the transaction then
  // fails, the rows are merely read once more.
  void carry_forward(const Uuid16& node, const keys::EndpointSummary& before,
                     const keys::EndpointSummary& after);

  void forget_all();

 private:
  // A hash of node and summary, in the place that the node's own hash gives it. Nodes that share a
  // place displace each other. 8 MiB, for the nodes of a large shard; empty until the first.
  static constexpr size_t kPlaces = 1 << 20;

  mutable Mutex mutex_;
  std::vector<uint64_t> places_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::graph
