// Each thread keeps a few used transactions and iterators with their buffers, so that a short read
// or a small commit allocates nothing.

#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <utility>

namespace kelbrant::rivize {

// `T::reset` lets go of everything but empty buffers of modest size.
template <typename T>
class Spares {
 public:
  static std::unique_ptr<T> take() {
    if (thread_ended_ || shelf().count == 0) return std::make_unique<T>();
    return std::move(shelf().objects[--shelf().count]);
  }

  // From any thread; null is ignored.
  static void give_back(std::unique_ptr<T> object) {
    if (!object || thread_ended_ || shelf().count == kKept) return;
    object->reset();
    shelf().objects[shelf().count++] = std::move(object);
  }

 private:
  static constexpr size_t kKept = 4;

  struct Shelf {
    ~Shelf() { thread_ended_ = true; }

    std::array<std::unique_ptr<T>, kKept> objects;
    size_t count = 0;
  };

  static Shelf& shelf() {
    thread_local Shelf shelf;
    return shelf;
  }

  // Objects that are destroyed after the shelf, such as static ones, must not use it.
  static inline thread_local bool thread_ended_ = false;
};

// Empties a string or vector, and frees its memory if one large use has blown it up.
template <typename Container>
void clear_for_reuse(Container& container, size_t kept_bytes = 256 << 10) {
  container.clear();
  if (container.capacity() * sizeof(container[0]) > kept_bytes) container.shrink_to_fit();
}

}  // namespace kelbrant::rivize
