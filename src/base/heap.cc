#include "base/heap.h"

#include <malloc.h>

namespace kelbrant {

void keep_freed_memory() {
  constexpr int kKept = 32 << 20;
  mallopt(M_MMAP_THRESHOLD, kKept);
  mallopt(M_TRIM_THRESHOLD, kKept);
}

}  // namespace kelbrant
