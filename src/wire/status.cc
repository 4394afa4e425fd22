#include "wire/status.h"

#include <iterator>
#include <utility>

#include <fmt/core.h>

namespace kelbrant::wire {
namespace {

StatusCode code_for(Error::Code code) {
  switch (code) {
    case Error::kInternal:
    case Error::kRejected:
    case Error::kDamaged:
    case Error::kModel:
    case Error::kStorage:
      return StatusCode::kInternal;
    case Error::kInvalidArgument:
      return StatusCode::kInvalidArgument;
    case Error::kFailedPrecondition:
      return StatusCode::kFailedPrecondition;
    case Error::kAlreadyExists:
      return StatusCode::kAlreadyExists;
    case Error::kPermissionDenied:
      return StatusCode::kPermissionDenied;
    case Error::kResourceExhausted:
    case Error::kCrowded:
      return StatusCode::kResourceExhausted;
    case Error::kCancelled:
      return StatusCode::kCancelled;
    case Error::kAborted:
      return StatusCode::kAborted;
    case Error::kUnavailable:
    case Error::kNotLeader:
      return StatusCode::kUnavailable;
  }
  std::unreachable();
}

}  // namespace

std::string_view name_of(StatusCode code) {
  static constexpr std::string_view kNames[] = {"OK",
                                                "CANCELLED",
                                                "UNKNOWN",
                                                "INVALID_ARGUMENT",
                                                "DEADLINE_EXCEEDED",
                                                "NOT_FOUND",
                                                "ALREADY_EXISTS",
                                                "PERMISSION_DENIED",
                                                "RESOURCE_EXHAUSTED",
                                                "FAILED_PRECONDITION",
                                                "ABORTED",
                                                "OUT_OF_RANGE",
                                                "UNIMPLEMENTED",
                                                "INTERNAL",
                                                "UNAVAILABLE",
                                                "DATA_LOSS",
                                                "UNAUTHENTICATED"};
  const size_t index = std::to_underlying(code);
  return index < std::size(kNames) ? kNames[index] : "UNKNOWN";
}

Status::Status(const Error& error)
    : Status(code_for(error.code()), error.message(), error.details()) {}

std::string Status::message() const { return fmt::format("{}: {}", name_of(code), text); }

}  // namespace kelbrant::wire
