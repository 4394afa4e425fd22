// Highway includes this file once for every instruction set and picks the best at run time.

#include "inference/local/kernels.h"

#include <cmath>
#include <cstring>
#include <limits>

// Vectors whose size is not known at compile time cannot be kept in arrays.
#define HWY_DISABLED_TARGETS (HWY_SVE | HWY_SVE2 | HWY_SVE_256 | HWY_SVE2_128 | HWY_RVV)
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "inference/local/kernels.cc"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>
// After foreach_target.h, because this header is included for every instruction set, too.
#include <hwy/contrib/math/math-inl.h>

HWY_BEFORE_NAMESPACE();
namespace kelbrant::inference::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

constexpr hn::CappedTag<float, 16> kFloats;
constexpr size_t kLanes = hn::MaxLanes(kFloats);
using Floats = hn::Vec<decltype(kFloats)>;

// Replaces each vector `x` at `values[i]` by `next(x, i)`. What is left at the end is filled up
// with `filler`.
template <typename Next>
HWY_INLINE void for_each_vector(float* values, size_t size, float filler, Next next) {
  size_t at = 0;
  for (; at + kLanes <= size; at += kLanes) {
    hn::StoreU(next(hn::LoadU(kFloats, values + at), at), kFloats, values + at);
  }
  if (at == size) return;
  float rest[kLanes];
  for (float& value : rest) value = filler;
  std::memcpy(rest, values + at, (size - at) * sizeof(float));
  hn::StoreU(next(hn::LoadU(kFloats, rest), at), kFloats, rest);
  std::memcpy(values + at, rest, (size - at) * sizeof(float));
}

// erf by formula 7.1.26 of Abramowitz and Stegun, whose error is below 1.5e-7.
HWY_INLINE Floats erf(Floats x) {
  const auto number = [](float value) { return hn::Set(kFloats, value); };
  const Floats size = hn::Abs(x);
  const Floats t = hn::Div(number(1), hn::MulAdd(size, number(0.3275911F), number(1)));
  Floats sum = number(1.061405429F);
  sum = hn::MulAdd(sum, t, number(-1.453152027F));
  sum = hn::MulAdd(sum, t, number(1.421413741F));
  sum = hn::MulAdd(sum, t, number(-0.284496736F));
  sum = hn::MulAdd(sum, t, number(0.254829592F));
  const Floats tail = hn::Exp(kFloats, hn::Neg(hn::Mul(size, size)));
  return hn::CopySign(hn::NegMulAdd(hn::Mul(sum, t), tail, number(1)), x);
}

void gelu(float* values, size_t size) {
  for_each_vector(values, size, 0, [](Floats x, size_t) {
    const Floats phi = erf(hn::Mul(x, hn::Set(kFloats, 0.70710678F)));
    return hn::Mul(hn::Mul(x, hn::Set(kFloats, 0.5F)), hn::Add(phi, hn::Set(kFloats, 1)));
  });
}

void softmax(float* values, size_t size, float scale) {
  constexpr float kLowest = std::numeric_limits<float>::lowest();
  Floats largest = hn::Set(kFloats, kLowest);
  for_each_vector(values, size, kLowest, [&](Floats x, size_t) {
    largest = hn::Max(largest, x);
    return x;
  });
  const Floats top = hn::MaxOfLanes(kFloats, largest);
  Floats sums = hn::Zero(kFloats);
  for_each_vector(values, size, kLowest, [&](Floats x, size_t) {
    const Floats share = hn::Exp(kFloats, hn::Mul(hn::Sub(x, top), hn::Set(kFloats, scale)));
    sums = hn::Add(sums, share);
    return share;
  });
  const Floats factor = hn::Div(hn::Set(kFloats, 1), hn::SumOfLanes(kFloats, sums));
  for_each_vector(values, size, 0, [&](Floats x, size_t) { return hn::Mul(x, factor); });
}

void add_and_norm(float* values, const float* residual, size_t size, const NormWeights& norm) {
  double sum = 0;
  for (size_t i = 0; i < size; ++i) {
    values[i] += residual[i];
    sum += values[i];
  }
  const auto mean = static_cast<float>(sum / static_cast<double>(size));
  double squares = 0;
  for (size_t i = 0; i < size; ++i) {
    values[i] -= mean;
    squares += double{values[i]} * values[i];
  }
  const double variance = squares / static_cast<double>(size);
  const auto factor = static_cast<float>(1 / std::sqrt(variance + norm.epsilon));
  for (size_t i = 0; i < size; ++i) values[i] = values[i] * factor * norm.weight[i] + norm.bias[i];
}

}  // namespace
}  // namespace kelbrant::inference::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace kelbrant::inference {

HWY_EXPORT(gelu);
HWY_EXPORT(softmax);
HWY_EXPORT(add_and_norm);

void gelu(float* values, size_t size) { HWY_DYNAMIC_DISPATCH(gelu)(values, size); }

void softmax(float* values, size_t size, float scale) {
  HWY_DYNAMIC_DISPATCH(softmax)(values, size, scale);
}

void add_and_norm(float* values, const float* residual, size_t size, const NormWeights& norm) {
  HWY_DYNAMIC_DISPATCH(add_and_norm)(values, residual, size, norm);
}

}  // namespace kelbrant::inference
#endif
