// Walks from a few nodes to what lies around them. Every step keeps to what the caller may see, to
// the time that the search looks at and to its traversal profile.

#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "exec/search/candidate.h"
#include "exec/search/context.h"

namespace kelbrant::exec::search {

struct Reached {
  Uuid16 node;
  uint32_t hop = 0;  // the fewest from any seed
  float weight = 0;  // of the edge that led there
};

// All nodes within so many hops, the nearest first, without the seeds. It goes no further once a
// finished hop has brought `enough`.
Result<std::vector<Reached>> bfs_reach(SearchContext& context, std::span<const Uuid16> seeds,
                                       uint32_t depth,
                                       size_t enough = std::numeric_limits<size_t>::max());

// The facts about these nodes: up to eight for each node, each with the best score of its nodes.
// Sorted, and at most `limit`.
Result<std::vector<Candidate>> emit_incident_edges(SearchContext& context,
                                                   std::span<const Candidate> nodes, size_t limit);

}  // namespace kelbrant::exec::search
