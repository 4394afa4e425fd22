#include "rivize/log/poison.h"

#include <fmt/core.h>

namespace kelbrant::rivize {

void Poison::set(std::string_view what, std::string_view cause) {
  {
    MutexLock lock(mutex_);
    if (set_) return;
    reason_ = fmt::format("{} failed: {}", what, cause);
    set_ = true;
  }
  on_set_();
}

Error Poison::error() const {
  MutexLock lock(mutex_);
  return Error(Error::Kind::kPoisoned, reason_);
}

}  // namespace kelbrant::rivize
