#include "cypher/arena.h"

namespace kelbrant::cypher {

void* Arena::allocate(size_t size, size_t alignment) {
  void* place = free_;
  if (std::align(alignment, size, place, left_) == nullptr) {
    // Each block doubles the arena, up to 1 MiB, so that a short script stays small. New blocks are
    // aligned for every type.
    left_ = std::max(size, std::clamp<size_t>(bytes_, 1 << 10, 1 << 20));
    blocks_.push_back(std::make_unique_for_overwrite<std::byte[]>(left_));
    bytes_ += left_;
    place = blocks_.back().get();
  }
  free_ = static_cast<std::byte*>(place) + size;
  left_ -= size;
  return place;
}

}  // namespace kelbrant::cypher
