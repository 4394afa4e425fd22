// A bump allocator, whose memory is freed all at once. Blocks grow with what the arena already
// holds, so an idle family costs nothing and a busy one gets huge pages.

#pragma once

#include <cstddef>
#include <cstdlib>
#include <memory>
#include <vector>

#include "base/bytes.h"

namespace kelbrant::rivize {

// One thread at a time allocates; the memory stays in place until `reset` or destruction.
class Arena {
 public:
  static constexpr size_t kAlignment = 8;

  // Uninitialised.
  char* allocate(size_t size) {
    size = (size + kAlignment - 1) & ~(kAlignment - 1);
    if (size > left_) [[unlikely]]
      return allocate_from_new_block(size);
    char* const start = next_;
    next_ += size;
    left_ -= size;
    return start;
  }

  ByteView copy(ByteView bytes) {
    char* const start = allocate(bytes.size());
    return {start, bytes.copy(start, bytes.size())};
  }

  // From now on takes its small blocks from `source`, so that arenas which are each too small for
  // huge pages share them. Only the first call has an effect. Arenas that share a source must not
  // be used by two threads at once.
  void draw_from(const std::shared_ptr<Arena>& source) {
    if (!source_) source_ = source;
  }

  // Takes back all that was handed out, and keeps one small block for the next use.
  void reset();

 private:
  struct Free {
    void operator()(char* block) const { std::free(block); }
  };

  struct Block {
    std::unique_ptr<char, Free> start;
    size_t size;
  };

  char* allocate_from_new_block(size_t size);
  char* new_block(size_t size);

  char* next_ = nullptr;
  size_t left_ = 0;
  size_t reserved_ = 0;
  std::vector<Block> blocks_;  // without those from `source_`
  std::shared_ptr<Arena> source_;
};

}  // namespace kelbrant::rivize
