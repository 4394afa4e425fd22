// The texts and vectors that benchmarks of the indexes and of searches share.

#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <string>
#include <unordered_set>
#include <vector>

#include <fmt/core.h>

#include "base/random.h"

namespace kelbrant::bench {

// Few words are frequent and many are rare.
inline std::string word(Random& random) {
  const double x = static_cast<double>(random.next() >> 11) / 0x1p53;
  return fmt::format("w{}", static_cast<uint64_t>(std::pow(50'000, x)));
}

inline std::string document(Random& random) {
  std::string text;
  for (auto words = 10 + random.below(41); words > 0; --words) {
    text += word(random);
    if (words > 1) text += ' ';
  }
  return text;
}

inline std::string query(Random& random) {
  std::unordered_set<std::string> words;
  std::string text;
  while (words.size() < 4) {
    const auto [place, is_new] = words.insert(word(random));
    if (is_new) text += *place + ' ';
  }
  return text;
}

inline constexpr size_t kDimension = 768;
using Vector = std::vector<float>;

// Random vectors around 100 centres, like the embeddings of texts on 100 subjects.
class VectorSource {
 public:
  VectorSource() : projection_(kDimension * kFactors), centres_(kCentres * kFactors) {
    std::ranges::generate(projection_, [this] { return unit(); });
    std::ranges::generate(centres_, [this] { return unit(); });
  }

  Vector next() {
    const float* const centre = &centres_[random_.below(kCentres) * kFactors];
    float factors[kFactors];
    for (size_t i = 0; i < kFactors; ++i) factors[i] = centre[i] + unit();
    Vector vector(kDimension);
    for (size_t row = 0; row < kDimension; ++row) {
      for (size_t i = 0; i < kFactors; ++i) {
        vector[row] += projection_[row * kFactors + i] * factors[i];
      }
    }
    for (float& component : vector) component += unit();
    return vector;
  }

 private:
  static constexpr size_t kFactors = 32;
  static constexpr size_t kCentres = 100;

  float unit() { return static_cast<float>(random_.next() >> 40) / (1 << 23) - 1; }

  Random random_{1};
  Vector projection_;
  Vector centres_;
};

}  // namespace kelbrant::bench
