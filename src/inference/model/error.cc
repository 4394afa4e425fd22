#include "inference/model/error.h"

#include <fmt/core.h>

namespace kelbrant::inference {

std::string InferError::message() const {
  switch (kind_) {
    case Kind::kBackend:
      return fmt::format("inference backend error (retryable={}): {}", retryable_, reason_);
    case Kind::kFormat:
      return fmt::format("structured output (de)serialization failed: {}", reason_);
    case Kind::kUnsupported:
      return fmt::format("inference backend does not support this operation: {}", reason_);
  }
  fatal("an inference error has a kind");
}

}  // namespace kelbrant::inference
