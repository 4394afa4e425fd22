// How a call ends. `Status` is the error type of edge/: a handler or a gate refuses a call with
// `return fail(edge::not_found("..."))`, or passes on what another node has answered.
//
// The trailers of a call hold 8 KiB: the port cuts a longer text short, and leaves out details that
// would not fit even without one.

#pragma once

#include <cstdint>
#include <string>

#include "base/result.h"
#include "wire/status.h"

namespace kelbrant::edge {

using wire::Status;
using wire::StatusCode;

template <typename T = void>
using Result = kelbrant::Result<T, Status>;

Status invalid_argument(std::string text);
Status deadline_exceeded(std::string text);
Status not_found(std::string text);
Status already_exists(std::string text);
Status permission_denied(std::string text);
Status resource_exhausted(std::string text);
Status failed_precondition(std::string text);
Status aborted(std::string text);
Status unimplemented(std::string text);
Status internal(std::string text);
Status unavailable(std::string text);
Status unauthenticated(std::string text);

// Tells the caller to come back later; the details are a `RoutingError` that holds the delay.
Status resource_exhausted_status(uint32_t retry_after_ms);

}  // namespace kelbrant::edge
