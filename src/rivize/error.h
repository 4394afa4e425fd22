// The one error type of the storage engine. Its texts are fixed, as callers pass them on to clients
// unchanged. The engine never logs a failure; it returns it.

#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "base/files/file.h"
#include "base/result.h"

namespace kelbrant::rivize {

class Error {
 public:
  // The numbers are codes, by which a failure can be told where only a number goes.
  enum class Kind : int32_t {
    kMemory = -1,
    kInvalidArgs = -2,
    kNotFound = -3,
    kIo = -4,
    kCorruption = -5,
    kExists = -6,
    kConflict = -7,
    kTooLarge = -8,
    kMemoryLimit = -9,
    kInvalidDb = -10,
    kLocked = -12,
    kReadOnly = -13,
    kBusy = -14,
    kPoisoned = -15,
    kUnknown = 0,
  };

  explicit Error(Kind kind, std::string detail = {}) : kind_(kind), detail_(std::move(detail)) {}
  Error(const IoError& error) : Error(Kind::kIo, error.message()) {}

  // The error of a bare code, which carries no detail of its own.
  static Error from_code(int32_t code);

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
