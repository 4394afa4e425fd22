// Limits how many tasks of a kind run at once. Further ones are refused (`take`) or wait (`wait`).

#pragma once

#include <cstddef>
#include <memory>
#include <semaphore>

namespace kelbrant {

class Slots {
 public:
  explicit Slots(ptrdiff_t count) : count_(count), free_(count) {}

  struct Release {
    void operator()(std::counting_semaphore<>* free) const { free->release(); }
  };
  // Frees its place when destroyed. Must not outlive the `Slots`.
  using Slot = std::unique_ptr<std::counting_semaphore<>, Release>;

  // Null if all are taken.
  Slot take() { return Slot(free_.try_acquire() ? &free_ : nullptr); }

  Slot wait() {
    free_.acquire();
    return Slot(&free_);
  }

  ptrdiff_t count() const { return count_; }

 private:
  const ptrdiff_t count_;
  std::counting_semaphore<> free_;
};

}  // namespace kelbrant
