#include "exec/query_memory.h"

#include <algorithm>
#include <chrono>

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
  loan_ = Loan::wait(account_, wanted, caller, 20s);
  if (loan_) lent_ = wanted;
  return loan_ != nullptr;
}

void QueryMemory::return_loan() {
  if (!std::exchange(loan_, nullptr)) return;
  // Should others be quicker to take it all, this little is not counted.
  lent_ = own_.take(std::min(held_, lent_)) ? 0 : held_;
}

}  // namespace kelbrant::exec
