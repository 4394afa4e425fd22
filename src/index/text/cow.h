// A value that many hold and one changes. Whoever holds a copy of the handle goes on seeing the
// value as it was; whoever changes it changes it in place if nobody else holds it, and otherwise a
// copy. So a search reads without a lock while commits go on.
//
// Handles are copied, and values changed, only under one and the same lock. They are read and let
// go anywhere.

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
    // Acquires what those who have let go of the value did before that.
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
