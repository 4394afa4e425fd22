#include "base/heap.h"

#include <fstream>

#include <malloc.h>
#include <unistd.h>

namespace kelbrant {

void keep_freed_memory() {
  constexpr int kKept = 32 << 20;
  mallopt(M_MMAP_THRESHOLD, kKept);
  mallopt(M_TRIM_THRESHOLD, kKept);
}

void return_freed_memory(uint64_t kept) {
  uint64_t size = 0, resident = 0, of_files = 0;  // in pages
  if (!(std::ifstream("/proc/self/statm") >> size >> resident >> of_files)) return;
  const struct mallinfo2 heap = mallinfo2();
  if ((resident - of_files) * ::getpagesize() > heap.uordblks + heap.hblkhd + kept) malloc_trim(0);
}

}  // namespace kelbrant
