// The inner loops of similarity: sums of products, in the widest registers that the processor has.
// Every machine gets the same results to the bit.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace kelbrant::index {

struct Products {
  float product;  // a · b
  float square;   // b · b
};

// Of `size` components. Neither vector need be aligned.
Products products(const float* a, const float* b, size_t size);

// A code is a vector in small whole numbers: each component, divided by the largest and multiplied
// by `levels`. It is filled up with zeros to a multiple of this.
inline constexpr size_t kCodeAlignment = 64;

struct CodeQuality {
  float step;    // what one level stands for
  float square;  // of all that was lost, the sum of the squares
};

// The vector's components are finite, and not all are 0.
CodeQuality encode(const float* vector, size_t size, int levels, int8_t* code);
CodeQuality encode(const float* vector, size_t size, int levels, int16_t* code);

void widen(const int8_t* code, size_t size, int16_t* wide);

// wide · code for each of the codes. The caller sees to it that no sum can leave 32 bits. The codes
// may lie anywhere in memory: while one is at work, the next are on their way.
void code_products(const int16_t* wide, std::span<const int8_t* const> codes, size_t size,
                   int32_t* out);

}  // namespace kelbrant::index
