// Remembers, for each node, the incidence summary whose rows were last found to agree with it.
// While the stored summary is still that one there is no need to read the rows again, which on a
// busy node would make every new edge cost as much as all the edges before it.
//
// It belongs to one shard and its apply thread, holds a bounded number of nodes, and must be
// forgotten when rows change in another way than through the state machine. It never changes what
// a batch does or what it is charged.

#pragma once

#include <cstddef>
#include <list>
#include <optional>
#include <unordered_map>
#include <utility>

#include "graph/types.h"

namespace kelbrant::graph {

class IncidenceMemory {
 public:
  static constexpr size_t kMaxNodes = 65'536;

  bool knows(const Uuid16& node, const keys::EndpointSummary& summary) const;
  void remember(const Uuid16& node, const keys::EndpointSummary& summary);

  // The node's summary and its rows have changed together.
  void carry_forward(const Uuid16& node, const keys::EndpointSummary& before,
                     const keys::EndpointSummary& after);

  void forget_all();

 private:
  // The node used last stands first.
  std::list<std::pair<Uuid16, keys::EndpointSummary>> order_;
  std::unordered_map<Uuid16, decltype(order_)::iterator> nodes_;
};

}  // namespace kelbrant::graph
