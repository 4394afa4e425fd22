// Asking for memory ahead of its use, so that the wait for it overlaps with other work or waits.

#pragma once

#include <cstddef>

#include "rivize/common/striped.h"

namespace kelbrant::rivize {

// Reads nothing, so the memory need not be the caller's.
inline void prefetch_bytes(const void* from, size_t size) {
  for (size_t at = 0; at < size; at += kCacheLine) {
    __builtin_prefetch(static_cast<const char*>(from) + at);
  }
  // Else g++ takes a function that only prefetches for one without effect, and drops its calls.
  asm volatile("");
}

}  // namespace kelbrant::rivize
