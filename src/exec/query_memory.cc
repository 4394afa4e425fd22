#include "exec/query_memory.h"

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

Error QueryMemory::refusal(uint64_t bytes) const {
  // A single caller has half of the ledger. But what else his calls keep, such as the messages
  // themselves, may leave him less.
  const uint64_t most = account_->ledger().size() / 2;
  const uint64_t sure = account_->ledger().size() * 3 / 8;
  return {held_ + bytes <= most ? Error::kCrowded : Error::kResourceExhausted,
          held_ + bytes <= sure
              ? "too many large queries at a time"
              : fmt::format("the query keeps more than {} MiB in memory at a time", sure >> 20)};
}

}  // namespace kelbrant::exec
