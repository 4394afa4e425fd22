// How a model call fails.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"

namespace kelbrant::inference {

class InferError {
 public:
  enum class Kind : uint8_t {
    kBackend,      // the provider could not be asked, or refused
    kFormat,       // it answered, but not with what was asked for
    kUnsupported,  // this backend has no such operation
  };

  static InferError backend(std::string reason, bool retryable = false) {
    return InferError(Kind::kBackend, std::move(reason), retryable);
  }
  // An operator has to see to the provider: to its key, its credit or the name of the model.
  static InferError misconfigured(std::string reason) {
    InferError error = backend(std::move(reason));
    error.is_misconfigured_ = true;
    return error;
  }
  static InferError format(std::string reason) {
    return InferError(Kind::kFormat, std::move(reason), false);
  }
  static InferError unsupported(std::string reason) {
    return InferError(Kind::kUnsupported, std::move(reason), false);
  }

  Kind kind() const { return kind_; }
  bool retryable() const { return retryable_; }  // the same call may succeed later
  // Whatever was asked: any other call would have failed as well.
  bool is_of_provider() const { return retryable_ || is_misconfigured_; }
  const std::string& reason() const { return reason_; }

  // The reason in the frame of its kind.
  std::string message() const;

 private:
  InferError(Kind kind, std::string reason, bool retryable)
      : kind_(kind), retryable_(retryable), reason_(std::move(reason)) {}

  Kind kind_;
  bool retryable_;
  bool is_misconfigured_ = false;
  std::string reason_;
};

template <typename T = void>
using Result = kelbrant::Result<T, InferError>;

}  // namespace kelbrant::inference
