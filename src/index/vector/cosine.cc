#include "index/vector/cosine.h"

#include <cmath>
#include <cstring>

#include <fmt/core.h>

namespace kelbrant::index {
namespace {

// Sums are kept in lanes, always the same number of them, so that every machine gets the same
// result whatever its registers can hold.
constexpr size_t kLanes = 4;
using Lanes [[gnu::vector_size(kLanes * sizeof(float))]] = float;

Lanes load(const float* from) {
  Lanes lanes;
  std::memcpy(&lanes, from, sizeof lanes);
  return lanes;
}

float sum(const Lanes& lanes) { return (lanes[0] + lanes[2]) + (lanes[1] + lanes[3]); }

double cosine_distance(std::span<const float> a, std::span<const float> b) {
  Lanes products{};
  Lanes squares_a{};
  Lanes squares_b{};
  const auto add = [&](const Lanes& x, const Lanes& y) {
    products += x * y;
    squares_a += x * x;
    squares_b += y * y;
  };
  size_t i = 0;
  for (; i + kLanes <= a.size(); i += kLanes) add(load(&a[i]), load(&b[i]));
  if (i < a.size()) {
    Lanes x{};
    Lanes y{};
    std::memcpy(&x, &a[i], (a.size() - i) * sizeof(float));
    std::memcpy(&y, &b[i], (b.size() - i) * sizeof(float));
    add(x, y);
  }

  const double product = sum(products);
  const double square_a = sum(squares_a);
  const double square_b = sum(squares_b);
  if (square_a == 0 && square_b == 0) return 0;
  if (product == 0) return 1;
  const double distance = 1 - product / (std::sqrt(square_a) * std::sqrt(square_b));
  return distance > 0 ? distance : 0;
}

}  // namespace

std::string CosineError::message() const {
  if (left == right) return "cosine of zero-length vectors is undefined";
  return fmt::format("cosine dimension mismatch: {} vs {}", left, right);
}

Result<float, CosineError> cosine_similarity(std::span<const float> a, std::span<const float> b) {
  if (a.size() != b.size() || a.empty()) return fail(CosineError{a.size(), b.size()});
  return 1 - static_cast<float>(cosine_distance(a, b));
}

}  // namespace kelbrant::index
