#include "exec/query_memory.h"

#include "storage/budget.h"

namespace kelbrant::exec {
namespace {

std::shared_ptr<Account> own_account() {
  static const auto account = storage::callers_memory()->account();
  return account;
}

}  // namespace

QueryMemory::QueryMemory(std::shared_ptr<Account> account)
    : held_(account ? std::move(account) : own_account()) {}

Result<> QueryMemory::refuse(uint64_t bytes) const {
  const uint64_t most = held_.account().ledger().size() / 2;
  if (held_.held() + bytes > most) return fail(ExecError::query_too_large(most));
  return fail(ExecError::too_many_large_queries());
}

}  // namespace kelbrant::exec
