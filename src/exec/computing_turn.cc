#include "exec/computing_turn.h"

#include <ctime>

#include <fmt/format.h>

#include "storage/budget.h"

namespace kelbrant::exec {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::nanoseconds kFree = 100ms;

std::chrono::nanoseconds computed_by_thread() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

// Twice as many, since one caller gets half.
const std::shared_ptr<Ledger>& processors() {
  static const auto ledger = std::make_shared<Ledger>(2 * storage::CpuBudget::global().cores());
  return ledger;
}

}  // namespace

Result<> ComputingTurn::go_on(const std::stop_token& caller) {
  if (turn_) return {};
  const std::chrono::nanoseconds now = computed_by_thread();
  if (!begun_) begun_ = now;
  if (now - *begun_ < kFree) return {};
  auto account = processors()->account(fmt::format("{}", fmt::ptr(caller_.get())));
  turn_ = std::make_unique<Loan>(std::move(account), 1, [this] { granted_.release(); });
  while (!turn_->is_granted()) {
    if (caller.stop_requested()) return fail(abandoned());
    (void)granted_.try_acquire_for(100ms);
  }
  return {};
}

}  // namespace kelbrant::exec
