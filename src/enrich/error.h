// Why an episode could not be enriched, and what follows from it. The text of the last failure is
// kept in the checkpoint of an episode that is given up, where operators read it.

#pragma once

#include <string_view>

#include "base/result.h"

namespace kelbrant::enrich {

// Whether the episode is to blame, which is given up after some attempts. Otherwise it waits, for a
// model that cannot be reached (`kModel`), or for the next leader, who goes on from the store.
inline bool is_fault_of_episode(const Error& error) {
  return !error.is_of_node() && error.code() != Error::kModel;
}

Error stage_failed(std::string_view what);
Error not_serialized(std::string_view why);

// A batch that was not committed, be it that the builder refused or the state machine.
Error commit_failed(const Error& cause);

}  // namespace kelbrant::enrich
