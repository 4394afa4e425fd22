#include "rivize/memtable/arena.h"

#include <algorithm>

#include "base/huge_pages.h"
#include "base/result.h"

namespace kelbrant::rivize {
namespace {

constexpr size_t kSmallestBlock = 1 << 10;
constexpr size_t kLargestSmallBlock = 256 << 10;

}  // namespace

void Arena::reset() {
  std::erase_if(blocks_, [](const Block& block) { return block.size > kLargestSmallBlock; });
  if (blocks_.size() > 1) blocks_.erase(blocks_.begin(), blocks_.end() - 1);
  next_ = blocks_.empty() ? nullptr : blocks_.front().start.get();
  left_ = reserved_ = blocks_.empty() ? 0 : blocks_.front().size;
}

char* Arena::allocate_from_new_block(size_t size) {
  const size_t block_size = reserved_ >= 2 * kHugePage
                                ? kHugePage
                                : std::clamp(reserved_, kSmallestBlock, kLargestSmallBlock);
  // A large piece gets a block of its own, so that the rest of the current one is not lost.
  if (size > block_size / 4) return new_block(size);
  next_ = new_block(block_size);
  left_ = block_size;
  return allocate(size);
}

char* Arena::new_block(size_t size) {
  reserved_ += size;
  if (source_ && size < kHugePage) return source_->allocate(size);

  void* const block = size < kHugePage ? std::malloc(size) : allocate_huge_pages(size);
  INVARIANT(block != nullptr, "memory for a write buffer");
  blocks_.push_back({std::unique_ptr<char, Free>(static_cast<char*>(block)), size});
  return blocks_.back().start.get();
}

}  // namespace kelbrant::rivize
