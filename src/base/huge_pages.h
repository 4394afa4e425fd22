// Huge pages for large pieces of memory that are read here and there. With small pages nearly every
// such read misses the TLB.

#pragma once

#include <cstddef>
#include <cstdlib>
#include <new>

#include <sys/mman.h>

namespace kelbrant {

inline constexpr size_t kHugePage = 2 << 20;

// At least one huge page, to be freed with `std::free`. Null if there is no memory.
inline void* allocate_huge_pages(size_t bytes) {
  void* block = nullptr;
  if (::posix_memalign(&block, kHugePage, bytes) != 0) return nullptr;
  ::madvise(block, bytes, MADV_HUGEPAGE);
  return block;
}

// For vectors that may get large.
template <typename T>
struct HugePageAllocator {
  using value_type = T;

  HugePageAllocator() = default;
  template <typename U>
  HugePageAllocator(const HugePageAllocator<U>&) {}

  T* allocate(size_t count) {
    const size_t bytes = count * sizeof(T);
    void* const block = bytes < kHugePage ? std::malloc(bytes) : allocate_huge_pages(bytes);
    if (block == nullptr) throw std::bad_alloc();
    return static_cast<T*>(block);
  }
  void deallocate(T* items, size_t) { std::free(items); }

  bool operator==(const HugePageAllocator&) const = default;
};

}  // namespace kelbrant
