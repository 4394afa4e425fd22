// Remembers for which nodes the incidence summary was last found to agree with the node's rows.
// While that is still the stored one, the rows need not be read again. On a busy node, reading them
// would make every new edge cost as much as all the edges before it.
//
// Each shard has one, which its apply thread shares with the threads that run preflight checks.
// Call `forget_all` when rows change in another way than through the state machine. What is
// remembered never changes what a batch does or what it is charged.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/threads/mutex.h"
#include "graph/types.h"

namespace kelbrant::graph {

class IncidenceMemory {
 public:
  bool knows(const Uuid16& node, const keys::EndpointSummary& summary);
  void remember(const Uuid16& node, const keys::EndpointSummary& summary);

  // To be called when a node's summary and its rows have changed together. If the transaction then
  // fails, the rows are merely read once more.
  void carry_forward(const Uuid16& node, const keys::EndpointSummary& before,
                     const keys::EndpointSummary& after);

  void forget_all();

 private:
  // Hashes of nodes with their summaries. A node's own hash says where it is kept, with room for
  // two, as two busy nodes would otherwise displace each other again and again. 8 MiB in all, for
  // the nodes of a large shard; empty until the first.
  using Places = std::array<uint64_t, 2>;
  static constexpr size_t kSize = 1 << 19;

  Places& places_of(const Uuid16& node) REQUIRES(mutex_);

  Mutex mutex_;
  std::vector<Places> all_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::graph
