// The fail-stop flag of a database. Once a sync, a flush or a MANIFEST rewrite has failed, nobody
// knows what the disk holds, so no further commit may be acknowledged. Nothing clears the flag;
// opening the database again recovers from what the disk really has.

#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "base/threads/mutex.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

// May be used from any thread, under any lock.
class Poison {
 public:
  // `on_set` wakes the threads that wait for a flush or merge, as none will end. It takes no lock.
  explicit Poison(std::function<void()> on_set = [] {}) : on_set_(std::move(on_set)) {}

  // The reason becomes "<what> failed: <cause>". The first one stays.
  void set(std::string_view what, std::string_view cause);

  bool is_set() const { return set_; }

  // `Poisoned`, with the reason, once it is set.
  Result<> check() const {
    if (!set_) [[likely]]
      return {};
    return fail(error());
  }

 private:
  Error error() const;

  const std::function<void()> on_set_;
  std::atomic<bool> set_ = false;
  mutable Mutex mutex_;
  std::string reason_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::rivize
