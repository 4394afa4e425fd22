#include "exec/query_memory.h"

#include <algorithm>
#include <chrono>
#include <semaphore>

#include <fmt/core.h>

#include "storage/budget.h"

namespace kelbrant::exec {
namespace {

// Each thread has its own, as all would contend for the count of its users.
std::shared_ptr<Account> own_account() {
  static thread_local const auto account = storage::callers_memory()->account();
  return account;
}

}  // namespace

QueryMemory::QueryMemory(std::shared_ptr<Account> account)
    : account_(account ? std::move(account) : own_account()), own_(account_) {}

// A single caller has half of the ledger. But some of that goes to what else his calls keep, such
// as the messages themselves.
uint64_t QueryMemory::most_for_one() const { return account_->ledger().size() * 3 / 8; }

Result<> QueryMemory::refuse(uint64_t bytes) {
  const uint64_t most = most_for_one();
  const bool is_too_large = held_ + bytes > most;
  lacks_room_ = !is_too_large;
  return fail(Error(
      Error::kResourceExhausted,
      is_too_large ? fmt::format("the query keeps more than {} MiB in memory at a time", most >> 20)
                   : "too many large queries at a time"));
}

bool QueryMemory::await_room(const std::stop_token& caller) {
  using namespace std::chrono_literals;
  clear();
  loan_.reset();
  lent_ = 0;
  if (!std::exchange(lacks_room_, false)) return false;
  const uint64_t wanted = most_for_one();
  std::binary_semaphore granted(0);
  auto loan = std::make_unique<Loan>(account_, wanted, [&] { granted.release(); });
  for (auto waited = 0ms; !loan->is_granted(); waited += 100ms) {
    if (caller.stop_requested() || waited > 20s) return false;
    (void)granted.try_acquire_for(100ms);
  }
  loan_ = std::move(loan);
  lent_ = wanted;
  return true;
}

void QueryMemory::return_loan() {
  if (!std::exchange(loan_, nullptr)) return;
  // Should others be quicker to take it all, this little is not counted.
  lent_ = own_.take(std::min(held_, lent_)) ? 0 : held_;
}

}  // namespace kelbrant::exec
