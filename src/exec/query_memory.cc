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
    : held_(account ? std::move(account) : own_account()) {}

Result<> QueryMemory::refuse(uint64_t bytes) const {
  const uint64_t most = held_.account().ledger().size() / 2;
  return fail(
      Error(Error::kResourceExhausted,
            held_.held() + bytes > most
                ? fmt::format("the query keeps more than {} MiB in memory at a time", most >> 20)
                : "too many large queries at a time"));
}

}  // namespace kelbrant::exec
