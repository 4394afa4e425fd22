// How alike two embeddings are. The one definition for indexes, scans, rerankers and Cypher.

#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "base/result.h"

namespace kelbrant::index {

// Vectors that have no similarity: of two lengths, or both of none.
struct CosineError {
  std::string message() const;

  size_t left;
  size_t right;
};

// From -1 to 1. Two vectors of zeros are alike; one of zeros has nothing in common with any other.
Result<float, CosineError> cosine_similarity(std::span<const float> a, std::span<const float> b);

}  // namespace kelbrant::index
