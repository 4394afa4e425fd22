#include "index/vector/cosine.h"

#include <algorithm>
#include <cmath>

#include <fmt/core.h>

#include "index/vector/kernels.h"

namespace kelbrant::index {

float cosine_of_sums(double product, double square_a, double square_b) {
  if (square_a == 0 && square_b == 0) return 1;
  if (product == 0) return 0;
  const double distance = 1 - product / (std::sqrt(square_a) * std::sqrt(square_b));
  // One infinite component must not make a vector the best hit of every search.
  return std::isfinite(distance) ? 1 - static_cast<float>(std::clamp(distance, 0.0, 2.0)) : 0;
}

Result<float> cosine_similarity(std::span<const float> a, std::span<const float> b) {
  if (a.size() != b.size()) {
    return fail(Error(Error::kInternal,
                      fmt::format("cosine dimension mismatch: {} vs {}", a.size(), b.size())));
  }
  if (a.empty()) return fail(Error(Error::kInternal, "cosine of zero-length vectors is undefined"));
  return CosineQuery(a).similarity_to(b.data());
}

CosineQuery::CosineQuery(std::span<const float> vector)
    : vector_(vector), square_(products(vector.data(), vector.data(), vector.size()).square) {}

float CosineQuery::similarity_to(const void* other) const {
  const auto [product, square] = products(vector_.data(), static_cast<const float*>(other), size());
  return cosine_of_sums(product, square_, square);
}

}  // namespace kelbrant::index
