// Caches, for each node, the incidence summary that was last found to agree with the node's rows.
// While that is still the stored one, the rows need not be read again. On a busy node, reading them
// would make every new edge cost as much as all the edges before it.
//
// Each shard has one, which its apply thread shares with the threads that run preflight checks.
// Call `forget_all` when rows change in another way than through the state machine. The cache never
// changes what a batch does or what it is charged.

#pragma once

#include <cstddef>
#include <list>
#include <optional>
#include <unordered_map>
#include <utility>

#include "base/threads/mutex.h"
#include "graph/types.h"

namespace kelbrant::graph {

class IncidenceMemory {
 public:
  static constexpr size_t kMaxNodes = 65'536;

  bool knows(const Uuid16& node, const keys::EndpointSummary& summary) const;
  void remember(const Uuid16& node, const keys::EndpointSummary& summary);

  // To be called when a node's summary and its rows have changed together. If the transaction then
  // fails, the rows are merely read once more.
  void carry_forward(const Uuid16& node, const keys::EndpointSummary& before,
                     const keys::EndpointSummary& after);

  void forget_all();

 private:
  using Entries = std::list<std::pair<Uuid16, keys::EndpointSummary>>;

  mutable Mutex mutex_;
  Entries order_ GUARDED_BY(mutex_);  // the latest first
  std::unordered_map<Uuid16, Entries::iterator> nodes_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::graph
