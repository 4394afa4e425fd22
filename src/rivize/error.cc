#include "rivize/error.h"

#include <string_view>

#include <fmt/core.h>

namespace kelbrant::rivize {
namespace {

using Kind = Error::Kind;

// Empty for a number that is no kind of its own.
std::string_view heading(Kind kind) {
  switch (kind) {
    case Kind::kMemory:
      return "memory error";
    case Kind::kInvalidArgs:
      return "invalid arguments";
    case Kind::kNotFound:
      return "not found";
    case Kind::kIo:
      return "io error";
    case Kind::kCorruption:
      return "corruption";
    case Kind::kExists:
      return "already exists";
    case Kind::kConflict:
      return "transaction conflict";
    case Kind::kTooLarge:
      return "too large";
    case Kind::kMemoryLimit:
      return "memory limit reached";
    case Kind::kInvalidDb:
      return "invalid database";
    case Kind::kLocked:
      return "locked";
    case Kind::kReadOnly:
      return "read-only";
    case Kind::kBusy:
      return "busy";
    case Kind::kPoisoned:
      return "poisoned (fail-stop after durability failure)";
    case Kind::kUnknown:
      return "unknown error";
  }
  return {};
}

}  // namespace

Error Error::from_code(int32_t code) {
  const auto kind = static_cast<Kind>(code);
  if (kind == Kind::kUnknown || heading(kind).empty()) {
    return Error(Kind::kUnknown, fmt::format("code {}", code));
  }
  return Error(kind, kind == Kind::kIo ? "io error" : "");
}

std::string Error::message() const {
  if (kind_ == Kind::kNotFound) return std::string(heading(kind_));
  return fmt::format("{}: {}", heading(kind_), detail_);
}

Error::operator kelbrant::Error() const {
  using Above = kelbrant::Error;
  return {kind_ == Kind::kConflict ? Above::kAborted : Above::kStorage, message()};
}

}  // namespace kelbrant::rivize
