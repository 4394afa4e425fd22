#include "edge/grpc/request_memory.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "edge/runtime/event_loop.h"

namespace kelbrant::edge {
namespace {

constexpr std::chrono::seconds kPatience(20);

}  // namespace

void RequestMemory::begin_message(uint64_t lent) {
  if (decoded_ > 0) held_->give_back(std::exchange(decoded_, 0));
  lent_ = lent;
  has_loan_ = lent > 0;
}

bool RequestMemory::grant(size_t bytes) {
  const uint64_t lent = std::min<uint64_t>(lent_, bytes);
  lent_ -= lent;
  if (!keep(bytes - lent)) return false;
  decoded_ += bytes - lent;
  return true;
}

bool RequestMemory::keep(uint64_t bytes) {
  if (!held_) held_.emplace(call_.account());
  if (held_->take(bytes)) return true;
  const bool can_be_had = bytes <= call_.account()->ledger().size() / 2;  // by one caller alone
  const bool may_wait = can_be_had && held_->is_free() && !has_loan_ && !EventLoop::on_any_loop();
  if (!may_wait) return false;
  const auto loan = Loan::wait(call_.account(), bytes, call_.stop_token(), kPatience);
  if (loan) held_->take_over(*loan);
  return loan != nullptr;
}

}  // namespace kelbrant::edge
