// Why a node cannot be set up as it was asked to, in words for the person who asked.

#pragma once

#include <string>
#include <utility>

#include "base/result.h"

namespace kelbrant::node {

class ConfigError {
 public:
  explicit ConfigError(std::string message) : message_(std::move(message)) {}

  const std::string& message() const { return message_; }

 private:
  std::string message_;
};

template <typename T = void>
using ConfigResult = Result<T, ConfigError>;

}  // namespace kelbrant::node
