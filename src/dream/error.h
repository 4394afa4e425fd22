// Why a dream job could not be queued, or a step of one failed. The text of the last failure is
// kept in the row of a job that is given up, where operators read it. That happens after some
// attempts, unless `is_of_node()`: then the next leader goes on from what is stored.

#pragma once

#include <string_view>

#include "base/result.h"

namespace kelbrant::dream {

Error stage_failed(std::string_view what);

// A batch that was not committed, be it that the builder refused or the state machine.
Error commit_failed(const Error& cause);

}  // namespace kelbrant::dream
