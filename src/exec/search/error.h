// Why a search could not run. Clients see these texts.

#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "exec/error.h"
#include "exec/search/inference.h"
#include "index/text/scorer_error.h"

namespace kelbrant::exec::search {

class SearchError {
 public:
  enum class Kind : uint8_t { kExec, kInference, kInvalidRecipe, kUnsupportedGlobal, kOutOfMemory };

  SearchError(const ExecError& cause)
      : SearchError(
            cause.kind() == ExecError::Kind::kOutOfMemory ? Kind::kOutOfMemory : Kind::kExec,
            cause.message()) {}
  SearchError(const graph::GraphError& cause) : SearchError(ExecError(cause)) {}
  SearchError(const rivize::Error& cause) : SearchError(ExecError(cause)) {}
  SearchError(const index::ScorerError& cause) : SearchError(ExecError::scorer(cause.message())) {}
  SearchError(const SearchInferError& cause)
      : SearchError(Kind::kInference, ExecError::inference(cause.message()).message()) {}
  static SearchError invalid_recipe(std::string why) {
    return {Kind::kInvalidRecipe, std::move(why)};
  }
  // Of a search over several shards, where some rerankers have no meaning.
  static SearchError unsupported_global(std::string why) {
    return {Kind::kUnsupportedGlobal, std::move(why)};
  }

  Kind kind() const { return kind_; }
  // The message without the text for its kind.
  const std::string& reason() const { return reason_; }
  std::string message() const;

 private:
  SearchError(Kind kind, std::string reason) : kind_(kind), reason_(std::move(reason)) {}

  Kind kind_;
  std::string reason_;
};

template <typename T = void>
using Result = kelbrant::Result<T, SearchError>;

}  // namespace kelbrant::exec::search
