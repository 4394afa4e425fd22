// For calls that wait for a model: each blocks a thread of the port meanwhile, and the other calls
// need some too.

#pragma once

#include <cstddef>
#include <memory>
#include <semaphore>

namespace kelbrant::service {

class CallSlots {
 public:
  static constexpr ptrdiff_t kMax = 64;

  struct Release {
    void operator()(std::counting_semaphore<kMax>* free) const { free->release(); }
  };
  // Null if all are taken.
  using Slot = std::unique_ptr<std::counting_semaphore<kMax>, Release>;

  Slot take() { return Slot(free_.try_acquire() ? &free_ : nullptr); }

 private:
  std::counting_semaphore<kMax> free_{kMax};
};

}  // namespace kelbrant::service
