// Why a full-text search could not be answered.

#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "graph/error.h"
#include "rivize/error.h"

namespace kelbrant::index {

class ScorerError {
 public:
  ScorerError(const rivize::Error& cause) : message_("storage error: " + cause.message()) {}
  // Of an admission test that reads the graph.
  ScorerError(const graph::GraphError& cause) : message_(cause.message()) {}
  static ScorerError malformed(std::string_view row) {
    return ScorerError("malformed " + std::string(row));
  }

  const std::string& message() const { return message_; }

 private:
  explicit ScorerError(std::string message) : message_(std::move(message)) {}

  std::string message_;
};

template <typename T = void>
using ScorerResult = kelbrant::Result<T, ScorerError>;

}  // namespace kelbrant::index
