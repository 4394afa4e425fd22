// Retries conflicting transactions, for local rows that several threads of this node write. A
// conflict means that another thread has committed, so there is no livelock.

#pragma once

#include <utility>

#include "base/result.h"

namespace kelbrant {

// `attempt` begins a transaction, commits it and returns a `Result`.
template <typename Attempt>
auto retry_conflicts(Attempt&& attempt) {
  while (true) {
    auto outcome = attempt();
    const bool is_conflict = !outcome && outcome.error().code() == Error::kAborted;
    if (!is_conflict) return outcome;
  }
}

}  // namespace kelbrant
