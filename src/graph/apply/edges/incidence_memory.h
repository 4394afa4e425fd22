// Remembers, for each node, the incidence summary whose rows were last found to agree with it.
// While the stored summary is still that one there is no need to read the rows again, which on a
// busy node would make every new edge cost as much as all the edges before it.
//
// It belongs to one shard, whose apply thread shares it with those that check a batch before it is
// proposed. It holds a bounded number of nodes, and must be forgotten when rows change in another
// way than through the state machine. It never changes what a batch does or what it is charged.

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

  // The node's summary and its rows have changed together. If the change is then not committed, the
  // rows are read once more.
  void carry_forward(const Uuid16& node, const keys::EndpointSummary& before,
                     const keys::EndpointSummary& after);

  void forget_all();

 private:
  using Entries = std::list<std::pair<Uuid16, keys::EndpointSummary>>;

  mutable Mutex mutex_;
  Entries order_ GUARDED_BY(mutex_);  // the node remembered last stands first
  std::unordered_map<Uuid16, Entries::iterator> nodes_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::graph
