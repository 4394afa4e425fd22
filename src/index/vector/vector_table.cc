#include "index/vector/vector_table.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "index/vector/cosine.h"
#include "index/vector/kernels.h"

namespace kelbrant::index {
namespace {

constexpr double kLargestSum = std::numeric_limits<int32_t>::max();

constexpr int kHigh = 256;  // what one step of a high byte stands for

// What rounding may add to an estimate.
constexpr float kRounding = 1e-6F;

bool has_direction(double square) { return square != 0 && std::isfinite(square); }

// Compilers vectorize the inner loop because its length is fixed.
template <typename T>
double square_of(std::span<const T> code) {
  int64_t square = 0;
  for (size_t at = 0; at < code.size(); at += kCodeAlignment) {
    const T* const block = &code[at];
    for (size_t i = 0; i < kCodeAlignment; ++i) square += int32_t{block[i]} * block[i];
  }
  return static_cast<double>(square);
}

}  // namespace

// The levels keep every sum of products within 32 bits, even with a million components.
VectorTable::VectorTable(size_t dimension)
    : dimension_(dimension),
      code_size_((dimension + kCodeAlignment - 1) / kCodeAlignment * kCodeAlignment),
      levels_(static_cast<int>(std::min(127.0, std::sqrt(kLargestSum / dimension))) * kHigh),
      query_levels_(std::min<double>(levels_, kLargestSum / dimension / (kHigh / 2))),
      high_(code_size_),
      low_(code_size_) {}

void VectorTable::reserve(size_t vectors) {
  high_.reserve(vectors);
  low_.reserve(vectors);
  scales_.reserve(vectors);
}

// Returns the square of the code's length. A vector whose own is zero or infinite has no direction:
// its code is zero, and this returns its own.
double VectorTable::encode(const float* vector, int levels, std::vector<int16_t>& code) const {
  code.assign(code_size_, 0);
  const float square = products(vector, vector, dimension_).square;
  if (!has_direction(square)) return square;
  index::encode(vector, dimension_, levels, code.data());
  return square_of<int16_t>(code);
}

void VectorTable::put(uint32_t id, const void* vector) {
  std::vector<int16_t> code;
  const double square = encode(static_cast<const float*>(vector), levels_, code);
  split(code.data(), code_size_, high_.at(id), low_.at(id));
  if (!has_direction(square)) {
    scales_[id] = {.square = square, .factor = 0, .error = 1};  // it may equal the probe
    return;
  }
  const double lost = square_of<int8_t>({low_.at(id), code_size_});
  scales_[id] = {.square = square,
                 .factor = static_cast<float>(kHigh / std::sqrt(square)),
                 .error = static_cast<float>(std::sqrt(lost / square)) + kRounding};
}

Bytes VectorTable::code(uint32_t id) const {
  const double& square = scales_[id].square;  // tells zero vectors from infinite ones
  Bytes code;
  code.reserve(2 * code_size_ + sizeof(square));
  code.append(reinterpret_cast<const char*>(high_.at(id)), code_size_);
  code.append(reinterpret_cast<const char*>(low_.at(id)), code_size_);
  code.append(reinterpret_cast<const char*>(&square), sizeof(square));
  return code;
}

std::vector<float> VectorTable::direction(uint32_t id) const {
  const int8_t* const high = high_.at(id);
  const int8_t* const low = low_.at(id);
  std::vector<float> vector(dimension_);
  for (size_t i = 0; i < dimension_; ++i) {
    vector[i] = static_cast<float>(high[i] * kHigh + low[i]);
  }
  return vector;
}

void VectorTable::aim(Probe& probe, std::span<const float> query) const {
  probe.square_ = encode(query.data(), query_levels_, probe.wide_);
  probe.factor_ =
      has_direction(probe.square_) ? static_cast<float>(1 / std::sqrt(probe.square_)) : 0;
}

void VectorTable::aim(Probe& probe, uint32_t id) const {
  probe.wide_.resize(code_size_);
  widen(high_.at(id), code_size_, probe.wide_.data());
  probe.factor_ = scales_[id].factor;
}

float VectorTable::Probe::similarity_to(uint32_t id) const {
  const std::array<const int8_t*, 2> codes = {table_->high_.at(id), table_->low_.at(id)};
  std::array<int32_t, 2> products{};
  code_products(wide_.data(), codes, table_->code_size_, products.data());
  const double product = double{kHigh} * products[0] + products[1];
  return cosine_of_sums(product, square_, table_->scales_[id].square);
}

void VectorTable::Probe::estimate(std::span<const uint32_t> ids, std::span<float> similarities) {
  codes_.resize(ids.size());
  products_.resize(ids.size());
  for (size_t i = 0; i < ids.size(); ++i) codes_[i] = table_->high_.at(ids[i]);
  code_products(wide_.data(), codes_, table_->code_size_, products_.data());
  for (size_t i = 0; i < ids.size(); ++i) {
    similarities[i] = static_cast<float>(products_[i]) * (factor_ * table_->scales_[ids[i]].factor);
  }
}

}  // namespace kelbrant::index
