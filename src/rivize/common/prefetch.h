// Asking for memory ahead of its use, so that the wait for it overlaps with other work or waits.

#pragma once

#include <cstddef>

#include "rivize/common/striped.h"

namespace kelbrant::rivize {

// A mere hint to the processor, so the memory may already be freed.
inline void prefetch_bytes(const void* from, size_t size) {
  for (size_t at = 0; at < size; at += kCacheLine) {
    __builtin_prefetch(static_cast<const char*>(from) + at);
  }
  // Without this, g++ takes a function that only prefetches for a pure one, and drops its calls.
  asm volatile("");
}

}  // namespace kelbrant::rivize
