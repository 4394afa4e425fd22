// An array that grows without moving what it holds. One thread may add items while others read
// those that were there before.

#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdlib>
#include <type_traits>

#include "base/huge_pages.h"
#include "base/result.h"

namespace kelbrant::index {

// Each item is `width` values of `T`, uninitialized until they are written. Memory that was never
// touched costs nothing.
template <typename T>
  requires std::is_trivially_destructible_v<T>
class GrowingArray {
 public:
  explicit GrowingArray(size_t width = 1) : width_(width) {}
  ~GrowingArray() {
    for (T* block : blocks_) std::free(block);
  }
  GrowingArray(const GrowingArray&) = delete;
  GrowingArray& operator=(const GrowingArray&) = delete;

  T* at(size_t item) const {
    const size_t place = item + 1;
    const int block = std::bit_width(place) - 1;
    return blocks_[block] + (place - (size_t{1} << block)) * width_;
  }
  T& operator[](size_t item) const { return *at(item); }

  void reserve(size_t items) {
    while (capacity_ < items) {
      const size_t size = size_t{1} << used_;
      blocks_[used_++] = allocate(size * width_ * sizeof(T));
      capacity_ += size;
    }
  }

 private:
  static T* allocate(size_t bytes) {
    constexpr size_t kCacheLine = 64;
    const size_t whole_lines = (bytes + kCacheLine - 1) / kCacheLine * kCacheLine;
    void* const block = bytes < kHugePage ? std::aligned_alloc(kCacheLine, whole_lines)
                                          : allocate_huge_pages(bytes);
    INVARIANT(block != nullptr, "out of memory for a vector index");
    return static_cast<T*>(block);
  }

  const size_t width_;
  std::array<T*, 40> blocks_{};  // each twice as large as the one before it
  size_t used_ = 0;
  size_t capacity_ = 0;
};

}  // namespace kelbrant::index
