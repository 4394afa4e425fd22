// The one error type of the storage engine. Its texts are fixed, as callers pass them on to clients
// unchanged. The engine never logs a failure; it returns it.

#pragma once

#include <string>
#include <utility>

#include "base/files/file.h"
#include "base/result.h"

namespace kelbrant::rivize {

class Error {
 public:
  enum class Kind {
    kInvalidArgs,
    kNotFound,
    kIo,
    kCorruption,
    kExists,
    kConflict,
    kTooLarge,
    kInvalidDb,
    kLocked,
    kReadOnly,
    kBusy,
    kPoisoned,
    kUnknown,
  };

  explicit Error(Kind kind, std::string detail = {}) : kind_(kind), detail_(std::move(detail)) {}
  Error(const IoError& error) : Error(Kind::kIo, error.message()) {}

  Kind kind() const { return kind_; }

  // The kind's text around the detail, such as "corruption: block: checksum mismatch".
  std::string message() const;

  // For those above the engine, who act on fewer kinds.
  operator kelbrant::Error() const;

 private:
  Kind kind_;
  std::string detail_;
};

template <typename T = void>
using Result = kelbrant::Result<T, Error>;

}  // namespace kelbrant::rivize
