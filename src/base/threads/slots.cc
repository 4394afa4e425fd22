#include "base/threads/slots.h"

#include <utility>

#include "base/threads/doorbell.h"
#include "base/threads/wait_order.h"

namespace kelbrant {

Slots::Slot Slots::take() {
  ptrdiff_t free = free_;
  while (free > 0 && !free_.compare_exchange_weak(free, free - 1)) {
  }
  return Slot(free > 0 ? this : nullptr);
}

Slots::Slot Slots::wait(std::string_view group) {
  WaitOrder::check(Wait::kPlace);
  if (Slot slot = take()) return slot;
  struct Place : Doorbell {
    Slot slot;
  };
  const auto place = std::make_shared<Place>();
  wait(group, [place](Slot slot) {
    place->slot = std::move(slot);
    place->ring();
  });
  place->wait();
  return std::move(place->slot);
}

void Slots::wait(std::string_view group, GoOn go_on) {
  if (free_.fetch_sub(1) <= 0) {
    const MutexLock lock(mutex_);
    if (left_ == 0) return waiting_.push(group, std::move(go_on));
    --left_;
  }
  go_on(Slot(this));
}

void Slots::release() {
  if (free_.fetch_add(1) >= 0) return;
  GoOn go_on;
  {
    const MutexLock lock(mutex_);
    if (waiting_.empty()) {
      ++left_;
      return;
    }
    go_on = waiting_.pop();
  }
  go_on(Slot(this));
}

}  // namespace kelbrant
