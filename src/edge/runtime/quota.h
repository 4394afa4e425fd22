// An amount that the actors of one loop share, first come first served. Those that must wait are
// woken when it is their turn.

#pragma once

#include <cstddef>
#include <list>
#include <optional>

#include "edge/runtime/event_loop.h"

namespace kelbrant::edge {

class Quota {
 public:
  Quota(EventLoop& loop, size_t capacity) : loop_(loop), capacity_(capacity) {}

 private:
  friend class Claim;

  bool fits(size_t amount) const { return used_ == 0 || used_ + amount <= capacity_; }
  void wake_first();

  EventLoop& loop_;
  const size_t capacity_;
  size_t used_ = 0;
  std::list<Actor*> waiting_;
};

// One actor's share of a quota. The actor releases it on the loop, before it is destroyed.
class Claim {
 public:
  Claim(Quota& quota, Actor& owner) : quota_(quota), owner_(owner) {}
  Claim(const Claim&) = delete;

  // Adds the amount, or gets in line for it and returns false; the owner asks again when woken.
  // An amount beyond the capacity is given when nobody else holds any.
  bool acquire(size_t amount);

  // Leaves the line.
  void withdraw();

  // Holds this much from now on, whether or not it fits.
  void resize(size_t amount);

  void release();

  size_t held() const { return held_; }

 private:
  Quota& quota_;
  Actor& owner_;
  size_t held_ = 0;
  std::optional<std::list<Actor*>::iterator> place_;
};

}  // namespace kelbrant::edge
