// For rows of a node's own, which several of its threads write: a transaction that another one got
// in the way of is tried again. Each round some thread has succeeded, so nobody waits for ever.

#pragma once

#include <utility>

#include "graph/error.h"

namespace kelbrant::graph {

// `attempt` begins a transaction, commits it and returns a `Result`.
template <typename Attempt>
auto retry_conflicts(Attempt&& attempt) {
  while (true) {
    auto outcome = attempt();
    const bool is_conflict =
        !outcome && outcome.error().engine_kind() == rivize::VeskError::Kind::kConflict;
    if (!is_conflict) return outcome;
  }
}

}  // namespace kelbrant::graph
