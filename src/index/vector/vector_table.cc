#include "index/vector/vector_table.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "index/vector/kernels.h"

namespace kelbrant::index {
namespace {

constexpr double kLargestSum = std::numeric_limits<int32_t>::max();

// What rounding may add to the sums of a similarity.
constexpr float kRounding = 2e-5;

}  // namespace

// The levels keep every sum of products within 32 bits, even with a million components.
VectorTable::VectorTable(size_t dimension)
    : dimension_(dimension),
      code_size_((dimension + kCodeAlignment - 1) / kCodeAlignment * kCodeAlignment),
      levels_(std::min(127.0, std::sqrt(kLargestSum / dimension))),
      wide_levels_(std::min(32767.0, kLargestSum / dimension / levels_)),
      vectors_(dimension),
      codes_(code_size_) {}

void VectorTable::reserve(size_t vectors) {
  vectors_.reserve(vectors);
  codes_.reserve(vectors);
  scales_.reserve(vectors);
}

void VectorTable::put(uint32_t id, const void* vector) {
  std::memcpy(vectors_.at(id), vector, dimension_ * sizeof(float));
  scales_[id] = encode(this->vector(id), levels_, codes_.at(id));
}

template <typename Code>
VectorTable::Scale VectorTable::encode(std::span<const float> vector, int levels,
                                       Code* code) const {
  const float square = products(vector.data(), vector.data(), vector.size()).square;
  // Zero and infinite vectors are similar to no others. The rest are too close to the limits for an
  // estimate, so their error is as large as it can be.
  if (!(square > 1e-30F && square < 1e30F)) {
    std::fill_n(code, code_size_, Code{0});
    return {0, square == 0 || !std::isfinite(square) ? 0.0F : 2.0F};
  }
  const CodeQuality quality = index::encode(vector.data(), vector.size(), levels, code);
  std::fill(code + vector.size(), code + code_size_, Code{0});
  const float length = std::sqrt(square);
  return {quality.step / length, std::sqrt(quality.square) / length};
}

void VectorTable::aim(Probe& probe, std::span<const float> query) const {
  probe.wide_.resize(code_size_);
  const Scale scale = encode(query, wide_levels_, probe.wide_.data());
  probe.factor_ = scale.factor;
  probe.error_ = scale.factor == 0 ? 2 : scale.error + kRounding;
}

void VectorTable::aim(Probe& probe, uint32_t id) const {
  probe.wide_.resize(code_size_);
  widen(codes_.at(id), code_size_, probe.wide_.data());
  probe.factor_ = scales_[id].factor;
  probe.error_ = scales_[id].error + kRounding;
}

float VectorTable::Probe::error(uint32_t id) const {
  const float other = table_->scales_[id].error;
  return error_ + other + error_ * other;
}

void VectorTable::Probe::estimate(std::span<const uint32_t> ids, std::span<float> similarities) {
  codes_.resize(ids.size());
  products_.resize(ids.size());
  for (size_t i = 0; i < ids.size(); ++i) codes_[i] = table_->codes_.at(ids[i]);
  code_products(wide_.data(), codes_, table_->code_size_, products_.data());
  for (size_t i = 0; i < ids.size(); ++i) {
    similarities[i] = static_cast<float>(products_[i]) * (factor_ * table_->scales_[ids[i]].factor);
  }
}

}  // namespace kelbrant::index
