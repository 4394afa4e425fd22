// Why a store could not be opened.

#pragma once

#include <string>
#include <utility>

#include "base/result.h"
#include "rivize/error.h"

namespace kelbrant::storage {

// Reads exactly as the engine's error that it carries.
class StorageError {
 public:
  StorageError(rivize::Error cause) : cause_(std::move(cause)) {}

  const rivize::Error& cause() const { return cause_; }
  std::string message() const { return cause_.message(); }

 private:
  rivize::Error cause_;
};

template <typename T = void>
using Result = kelbrant::Result<T, StorageError>;

}  // namespace kelbrant::storage
