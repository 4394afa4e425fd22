// The vectors of one index by their ids: whole, and as codes of one byte a component, which a
// search compares a few times as fast. A comparison of codes says how far it can be off, so that
// only few whole vectors must be compared for the exact order.
//
// One thread may add vectors while others read those that they know of.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "index/vector/cosine.h"
#include "index/vector/growing_array.h"

namespace kelbrant::index {

class VectorTable {
 public:
  // `dimension` is at least 1.
  explicit VectorTable(size_t dimension);

  size_t dimension() const { return dimension_; }

  void reserve(size_t vectors);
  // The id is below what has been reserved. The bytes need not be aligned.
  void put(uint32_t id, const void* vector);

  const float* operator[](uint32_t id) const { return vectors_.at(id); }
  std::span<const float> vector(uint32_t id) const { return {vectors_.at(id), dimension_}; }

  // A vector that others are compared with.
  class Probe {
   public:
    // False for a vector that is zero, or whose length is too large or too small for an estimate.
    bool has_direction() const { return factor_ != 0; }

    // How much the estimate for a vector may differ from the true similarity.
    float error(uint32_t id) const;

    // Estimates of the similarities, in the order of the ids.
    void estimate(std::span<const uint32_t> ids, std::span<float> similarities);

   private:
    friend class VectorTable;
    explicit Probe(const VectorTable& table) : table_(&table) {}

    const VectorTable* table_;
    std::vector<int16_t> wide_;
    float factor_ = 0;
    float error_ = 0;
    std::vector<const int8_t*> codes_;
    std::vector<int32_t> products_;
  };

  Probe probe() const { return Probe(*this); }
  void aim(Probe& probe, std::span<const float> query) const;
  // Aims at one of the table's own vectors, by its code alone.
  void aim(Probe& probe, uint32_t id) const;

 private:
  // The similarity of two codes is the product of both factors and of the codes.
  struct Scale {
    float factor;
    float error;
  };

  template <typename Code>
  Scale encode(std::span<const float> vector, int levels, Code* code) const;

  const size_t dimension_;
  const size_t code_size_;
  const int levels_;
  const int wide_levels_;
  GrowingArray<float> vectors_;
  GrowingArray<int8_t> codes_;
  GrowingArray<Scale> scales_;
};

}  // namespace kelbrant::index
