#include "edge/grpc/request_memory.h"

#include <algorithm>
#include <utility>

namespace kelbrant::edge {
namespace {

// So that requests are still taken when scripts have used up the usual share.
constexpr uint64_t kWeight = 2;

}  // namespace

void RequestMemory::begin_message(uint64_t lent) {
  if (decoded_ > 0) held_->give_back(std::exchange(decoded_, 0));
  lent_ = lent;
}

bool RequestMemory::grant(size_t bytes) {
  const uint64_t lent = std::min<uint64_t>(lent_, bytes);
  lent_ -= lent;
  if (!keep(bytes - lent)) return false;
  decoded_ += bytes - lent;
  return true;
}

bool RequestMemory::keep(uint64_t bytes) {
  if (!held_) held_.emplace(call_.account(), kWeight);
  return held_->take(bytes);
}

}  // namespace kelbrant::edge
