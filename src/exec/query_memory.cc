#include "exec/query_memory.h"

#include <algorithm>
#include <atomic>

#include "storage/budget.h"

namespace kelbrant::exec {
namespace {

constexpr uint64_t kStep = 1 << 20;

// By all queries, beyond the `kOwn` of each.
std::atomic<uint64_t> reserved_by_all = 0;

}  // namespace

uint64_t QueryMemory::default_limit() {
  constexpr uint64_t kLeast = 64 << 20;
  return std::max(storage::MemoryBudget::global().budget_bytes / 8, kLeast);
}

// Small queries do not contend for the shared counter.
QueryMemory::~QueryMemory() {
  if (reserved_ > kOwn) reserved_by_all -= reserved_ - kOwn;
}

Result<> QueryMemory::reserve() {
  if (taken_ > limit_) return fail(ExecError::query_too_large(limit_));
  const uint64_t more = (taken_ - reserved_ + kStep - 1) / kStep * kStep;
  const uint64_t all = 2 * default_limit();
  if (reserved_by_all.fetch_add(more) + more > all) {
    reserved_by_all -= more;
    return fail(ExecError::too_many_large_queries());
  }
  reserved_ += more;
  return {};
}

}  // namespace kelbrant::exec
