#include "wire/status.h"

#include <iterator>
#include <utility>

#include <fmt/core.h>

namespace kelbrant::wire {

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

std::string Status::message() const { return fmt::format("{}: {}", name_of(code), text); }

}  // namespace kelbrant::wire
