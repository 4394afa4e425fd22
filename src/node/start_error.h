// Why a node does not serve.

#pragma once

#include <string>
#include <utility>

#include "base/result.h"
#include "edge/listener.h"
#include "node/config_error.h"

namespace kelbrant::node {

class StartError {
 public:
  StartError(const ConfigError& error) : message_(error.message()), is_configuration_(true) {}
  StartError(const edge::ServeError& error) : message_(error.message()) {}
  explicit StartError(std::string message) : message_(std::move(message)) {}

  const std::string& message() const { return message_; }

  // Whether the settings are to blame, and not the machine.
  bool is_configuration() const { return is_configuration_; }

 private:
  std::string message_;
  bool is_configuration_ = false;
};

template <typename T = void>
using StartResult = kelbrant::Result<T, StartError>;

}  // namespace kelbrant::node
