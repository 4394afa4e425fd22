// How alike two embeddings are. The one definition for indexes, scans, rerankers and Cypher.

#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

namespace kelbrant::index {

// Vectors that have no similarity: of two lengths, or both of none.
struct CosineError {
  std::string message() const;

  size_t left;
  size_t right;
};

// From -1 to 1. Two vectors of zeros are alike; one of zeros has nothing in common with any other,
// and neither has one that is too large or too small to be measured.
Result<float, CosineError> cosine_similarity(std::span<const float> a, std::span<const float> b);

// One vector that is compared with many. It keeps a view of the vector.
class CosineQuery {
 public:
  explicit CosineQuery(std::span<const float> vector);

  size_t size() const { return vector_.size(); }

  // To a vector of the same length, which is not 0, that lies anywhere in memory, such as in a row
  // of the store.
  float similarity_to(const void* other) const;

 private:
  std::span<const float> vector_;
  float square_;
};

}  // namespace kelbrant::index
