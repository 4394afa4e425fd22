// The cosine similarity of embeddings, for indexes, scans, rerankers and Cypher alike.

#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

namespace kelbrant::index {

// From -1 to 1. Two zero vectors have the similarity 1. It is 0 for a zero vector and another one,
// and for vectors too large or too small to compute it. Fails if their lengths differ, or are 0.
Result<float> cosine_similarity(std::span<const float> a, std::span<const float> b);

// The same from the sums of products a · b, a · a and b · b.
float cosine_of_sums(double product, double square_a, double square_b);

// One vector that is compared with many. It keeps a view of the vector.
class CosineQuery {
 public:
  explicit CosineQuery(std::span<const float> vector);

  size_t size() const { return vector_.size(); }

  // `other` has the same length, which is not 0, and need not be aligned, as in a row.
  float similarity_to(const void* other) const;

 private:
  std::span<const float> vector_;
  float square_;
};

}  // namespace kelbrant::index
