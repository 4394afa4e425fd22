// A copy-on-write value. Copies of the handle share it, and keep seeing it as it was: `edit`
// changes the value in place if no other handle holds it, and a copy otherwise. So searches read
// without a lock while commits go on.
//
// Copying and editing must happen under one common lock. Reading and destroying a handle need none.

#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

namespace kelbrant::index {

template <typename T>
class Cow {
 public:
  Cow() : held_(new Held) {}
  explicit Cow(T value) : held_(new Held{.value = std::move(value)}) {}
  Cow(const Cow& other) : held_(other.held_) {
    held_->holders.fetch_add(1, std::memory_order_relaxed);
  }
  Cow(Cow&& other) noexcept : held_(std::exchange(other.held_, nullptr)) {}
  Cow& operator=(Cow other) noexcept {
    std::swap(held_, other.held_);
    return *this;
  }
  ~Cow() {
    if (held_ && held_->holders.fetch_sub(1, std::memory_order_acq_rel) == 1) delete held_;
  }

  const T& operator*() const { return held_->value; }
  const T* operator->() const { return &held_->value; }

  T& edit() {
    // Acquire: the reads of former holders must not see the change.
    if (held_->holders.load(std::memory_order_acquire) != 1) *this = Cow(held_->value);
    return held_->value;
  }

 private:
  struct Held {
    std::atomic<uint32_t> holders = 1;
    T value{};
  };

  Held* held_;  // null only after a move
};

}  // namespace kelbrant::index
