#include "exec/search/inference.h"

namespace kelbrant::exec::search {

std::string SearchInferError::message() const {
  switch (kind_) {
    case Kind::kUnsupported:
      return "inference backend does not support this operation: " + reason_;
    case Kind::kRetryable:
      return "inference backend error (retryable): " + reason_;
    case Kind::kBackend:
      return "inference backend error: " + reason_;
  }
  fatal("an inference error has a kind");
}

}  // namespace kelbrant::exec::search
