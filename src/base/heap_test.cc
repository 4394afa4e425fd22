#include "base/heap.h"

#include <fstream>
#include <string>
#include <vector>

#include <malloc.h>

#include "base/testing/test.h"

namespace kelbrant {
namespace {

uint64_t resident_pages() {
  uint64_t size = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> size >> resident;
  return resident;
}

TEST(Heap, ReturnsWhatLiesBetweenAllocations) {
  if (mallinfo2().arena == 0) GTEST_SKIP() << "a sanitizer has replaced the allocator";
  constexpr size_t kBlock = 64 << 10, kBlocks = 1'000;
  std::vector<std::string> blocks;
  for (size_t i = 0; i < kBlocks; ++i) blocks.emplace_back(kBlock, 'x');
  const uint64_t before = resident_pages();
  for (size_t i = 0; i < kBlocks; ++i) {
    if (i % 10 != 0) std::string().swap(blocks[i]);
  }
  return_freed_memory(1 << 30);
  EXPECT_GT(resident_pages(), before * 9 / 10);
  return_freed_memory(10 << 20);
  EXPECT_LT(resident_pages(), before / 2);
}

}  // namespace
}  // namespace kelbrant
