// The steps of a transformer between its matrix products, vectorised for every instruction set.

#pragma once

#include <cstddef>

namespace kelbrant::inference {

// x = x * Phi(x), the exact GELU.
void gelu(float* values, size_t size);

// Replaces each x by the share of e^(scale * x) in their sum.
void softmax(float* values, size_t size, float scale);

struct NormWeights {
  const float* weight;
  const float* bias;
  float epsilon;
};

// Normalises `values + residual` to a mean of 0 and a variance of 1, then scales and shifts.
void add_and_norm(float* values, const float* residual, size_t size, const NormWeights& norm);

}  // namespace kelbrant::inference
