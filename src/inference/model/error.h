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

  // Whether any other request would have failed as well, or this one is at fault.
  enum class Fault : uint8_t { kUnclear, kOfProvider, kOfRequest };

  static InferError backend(std::string reason, bool retryable = false,
                            Fault fault = Fault::kUnclear) {
    return InferError(Kind::kBackend, std::move(reason), retryable, fault);
  }
  // An operator has to see to the provider: to its key, its credit or the name of the model.
  static InferError misconfigured(std::string reason) {
    return backend(std::move(reason), false, Fault::kOfProvider);
  }
  static InferError format(std::string reason) {
    return InferError(Kind::kFormat, std::move(reason), false);
  }
  static InferError unsupported(std::string reason) {
    return InferError(Kind::kUnsupported, std::move(reason), false);
  }

  Kind kind() const { return kind_; }
  bool retryable() const { return retryable_; }  // the same call may succeed later

  // If the fault is unclear, a retryable error counts as the provider's.
  bool is_of_provider() const {
    return fault_ == Fault::kUnclear ? retryable_ : fault_ == Fault::kOfProvider;
  }
  Fault fault() const { return fault_; }
  void set_fault(Fault fault) { fault_ = fault; }

  const std::string& reason() const { return reason_; }

  // The part of the reason that anybody may know; may be empty. The rest may repeat what was asked.
  const std::string& status() const { return status_; }
  void set_status(std::string status) { status_ = std::move(status); }

  // The reason, after the text of its kind.
  std::string message() const;

  operator Error() const {
    return {is_of_provider() ? Error::kModel : Error::kInternal, message()};
  }

 private:
  InferError(Kind kind, std::string reason, bool retryable, Fault fault = Fault::kUnclear)
      : kind_(kind), retryable_(retryable), fault_(fault), reason_(std::move(reason)) {}

  Kind kind_;
  bool retryable_;
  Fault fault_;
  std::string reason_;
  std::string status_;
};

template <typename T = void>
using Result = kelbrant::Result<T, InferError>;

}  // namespace kelbrant::inference
