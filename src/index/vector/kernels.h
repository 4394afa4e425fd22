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

// A code is a quantized vector, of small integers: each component, divided by the largest and
// multiplied by `levels`. It is padded with zeros to a multiple of this.
inline constexpr size_t kCodeAlignment = 64;

// The vector's components are finite, and not all are 0. It need not be aligned.
void encode(const float* vector, size_t size, int levels, int16_t* code);

// The high bytes of the components, rounded, and what remains: 256 * high + low. No component is
// above 32,639.
void split(const int16_t* code, size_t size, int8_t* high, int8_t* low);

void widen(const int8_t* code, size_t size, int16_t* wide);

// wide · code for each of the codes. The caller makes sure that no sum overflows 32 bits. The codes
// may lie anywhere in memory: the next ones are prefetched.
void code_products(const int16_t* wide, std::span<const int8_t* const> codes, size_t size,
                   int32_t* out);

}  // namespace kelbrant::index
