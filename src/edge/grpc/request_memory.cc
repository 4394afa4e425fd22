#include "edge/grpc/request_memory.h"

#include <chrono>
#include <utility>

#include "edge/runtime/event_loop.h"

namespace kelbrant::edge {
namespace {

constexpr size_t kFreeBytes = 16 << 10;

// The limit for one decoded request. The largest batch that nodes send each other fits even if it
// has only the smallest graph nodes, which take twelve times their encoded size.
constexpr size_t kMaxBytes = 192 << 20;

constexpr std::chrono::milliseconds kPoll(5);
constexpr std::chrono::seconds kPatience(20);

}  // namespace

bool RequestMemory::grant(size_t bytes) {
  if (bytes > kMaxBytes - held_) return false;
  held_ += bytes;
  if (held_ <= kFreeBytes || has_turn_) return true;
  return take_pooled(bytes) || await(bytes);
}

bool RequestMemory::take_pooled(size_t bytes) {
  if (!connection_.try_take(bytes)) return false;
  if (port_.shared.try_take(bytes)) {
    pooled_ += bytes;
    return true;
  }
  connection_.give_back(bytes);
  return false;
}

bool RequestMemory::await(size_t bytes) {
  const Instant end = now() + kPatience;
  while (!(has_turn_ = port_.turn.try_take(1))) {
    if (EventLoop::on_any_loop() || now() > end || !call_.sleep_for(kPoll)) return false;
    if (take_pooled(bytes)) return true;
  }
  return true;
}

void RequestMemory::release() {
  held_ = 0;
  if (pooled_ > 0) {
    connection_.give_back(pooled_);
    port_.shared.give_back(std::exchange(pooled_, 0));
  }
  if (std::exchange(has_turn_, false)) port_.turn.give_back(1);
}

}  // namespace kelbrant::edge
