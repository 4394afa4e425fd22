// How a gRPC call that was refused or broke off ends, for those who answer and those who ask.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/error.h"

namespace kelbrant::wire {

// The numbers are gRPC's.
enum class StatusCode : uint8_t {
  kOk,
  kCancelled,
  kUnknown,
  kInvalidArgument,
  kDeadlineExceeded,
  kNotFound,
  kAlreadyExists,
  kPermissionDenied,
  kResourceExhausted,
  kFailedPrecondition,
  kAborted,
  kOutOfRange,
  kUnimplemented,
  kInternal,
  kUnavailable,
  kDataLoss,
  kUnauthenticated,
};

// "FAILED_PRECONDITION"
std::string_view name_of(StatusCode code);

struct Status {
  Status() = default;
  Status(StatusCode code, std::string text, Bytes details = {})
      : code(code), text(std::move(text)), details(std::move(details)) {}
  // What a client is told of a failed read or write.
  Status(const Error& error);

  StatusCode code = StatusCode::kOk;
  std::string text;
  Bytes details;  // one bare encoded record, such as a `RoutingError`; mostly empty

  // "NOT_FOUND: no such pack"
  std::string message() const;
  bool operator==(const Status&) const = default;
};

}  // namespace kelbrant::wire
