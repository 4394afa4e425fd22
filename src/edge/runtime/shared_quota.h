// A `Quota` for the actors of several loops.

#pragma once

#include <cstddef>
#include <list>
#include <optional>

#include "base/threads/mutex.h"
#include "edge/runtime/event_loop.h"

namespace kelbrant::edge {

class SharedQuota {
 public:
  explicit SharedQuota(size_t capacity) : capacity_(capacity) {}

 private:
  friend class SharedClaim;

  struct Waiting {
    EventLoop& loop;
    Actor& actor;
  };
  using Line = std::list<Waiting>;

  void wake_first() REQUIRES(mutex_);

  const size_t capacity_;
  Mutex mutex_;  // lock order: before a loop's mutex
  size_t used_ GUARDED_BY(mutex_) = 0;
  Line waiting_ GUARDED_BY(mutex_);
};

// As `Claim`. One that holds nothing and does not wait costs nothing to release.
class SharedClaim {
 public:
  SharedClaim(SharedQuota& quota, EventLoop& loop, Actor& owner)
      : quota_(quota), loop_(loop), owner_(owner) {}
  SharedClaim(const SharedClaim&) = delete;

  bool acquire(size_t amount);
  void release();
  size_t held() const { return held_; }

 private:
  SharedQuota& quota_;
  EventLoop& loop_;
  Actor& owner_;
  size_t held_ = 0;
  std::optional<SharedQuota::Line::iterator> place_;
};

}  // namespace kelbrant::edge
