// The vectors of one index by their ids, as codes: vectors of integers with nearly the same
// direction, of 16 bits a component. The high bytes of a code are a coarse code of their own, which
// a search compares a few times as fast. Such an estimate says how far it can be off, so that only
// few whole codes must be compared for the final order.
//
// One thread may add vectors while others read those that they know of.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "index/vector/growing_array.h"

namespace kelbrant::index {

class VectorTable {
 public:
  // `dimension` is at least 1.
  explicit VectorTable(size_t dimension);

  void reserve(size_t vectors);
  // The id is below what has been reserved. The bytes need not be aligned.
  void put(uint32_t id, const void* vector);

  // Vectors with equal codes have the same similarities.
  Bytes code(uint32_t id) const;

  // A vector with the direction and the code of the one that was put, but of another length.
  // It is zero if that one was infinite.
  std::vector<float> direction(uint32_t id) const;

  // A vector that others are compared with.
  class Probe {
   public:
    // False for a vector that is zero, or too large or too small to compare.
    bool has_direction() const { return factor_ != 0; }

    // The cosine similarity. It differs from that of the vectors themselves by some millionths;
    // with hundreds of thousands of components, or one that outweighs all others, by more.
    float similarity_to(uint32_t id) const;

    // Estimates of the similarities, in the order of the ids.
    void estimate(std::span<const uint32_t> ids, std::span<float> similarities);

    // How much the estimate for a vector may differ from `similarity_to`.
    float error(uint32_t id) const { return table_->scales_[id].error; }

   private:
    friend class VectorTable;
    explicit Probe(const VectorTable& table) : table_(&table) {}

    const VectorTable* table_;
    std::vector<int16_t> wide_;
    double square_ = 0;
    float factor_ = 0;
    std::vector<const int8_t*> codes_;
    std::vector<int32_t> products_;
  };

  Probe probe() const { return Probe(*this); }
  void aim(Probe& probe, std::span<const float> query) const;
  // Aims at one of the table's own vectors, by its coarse code. Only for estimates.
  void aim(Probe& probe, uint32_t id) const;

 private:
  struct Scale {
    double square;  // of the code's length; of the vector's if it is zero or infinite
    float factor;   // the estimate is the product of both factors and of the coarse codes
    float error;
  };

  double encode(const float* vector, int levels, std::vector<int16_t>& code) const;

  const size_t dimension_;
  const size_t code_size_;
  const int levels_;
  const int query_levels_;
  GrowingArray<int8_t> high_;  // apart from the low bytes, which would crowd the caches
  GrowingArray<int8_t> low_;
  GrowingArray<Scale> scales_;
};

}  // namespace kelbrant::index
