#include "exec/plan_cache.h"

#include <utility>

#include <fmt/core.h>

#include "cypher/lexer.h"
#include "exec/context.h"

namespace kelbrant::exec {

using cypher::Plan;

namespace {

// Reserves memory for all that is made of a script: tokens, tree, plan and operators.
Result<QueryMemory> memory_for(std::string_view script, std::shared_ptr<Account> account) {
  constexpr size_t kShort = 1 << 10;
  constexpr uint64_t kMostPerToken = 400;
  QueryMemory memory(std::move(account));
  if (script.size() > kShort) {
    TRY(memory.take(script.size() + kMostPerToken * cypher::count_tokens(script)));
  }
  return memory;
}

Error syntax_error(std::string_view script, const cypher::ParseError& fault) {
  const auto [line, column] = cypher::line_column(script, fault.span().begin);
  return {Error::kInvalidArgument,
          fmt::format("line {}, col {}: {}", line, column, fault.message())};
}

struct CountedPlan {
  QueryMemory memory;  // reserved for the plan
  std::shared_ptr<const Plan> plan;
};

Result<CountedPlan> make_counted(std::string_view script, const std::stop_token& caller,
                                 std::shared_ptr<Account> account) {
  CountedPlan made{TRY(memory_for(script, std::move(account))), nullptr};
  TRY(check_wanted(caller));
  const auto parsed = cypher::parse_script(script);
  if (!parsed) return fail(syntax_error(script, parsed.error()));
  TRY(check_wanted(caller));
  made.plan = TRY(cypher::plan_script(*parsed, cypher::VectorScans::kExact));
  return made;
}

// The plan, which also keeps its memory reserved.
std::shared_ptr<const Plan> whole(CountedPlan made) {
  const auto shared = std::make_shared<const CountedPlan>(std::move(made));
  return {shared, shared->plan.get()};
}

}  // namespace

Result<std::shared_ptr<const Plan>> make_plan(std::string_view script,
                                              const std::stop_token& caller,
                                              std::shared_ptr<Account> account) {
  return whole(TRY(make_counted(script, caller, std::move(account))));
}

bool may_write(std::string_view script) {
  const auto memory = memory_for(script, nullptr);
  return !memory || cypher::query_is_write(script);
}

Result<std::shared_ptr<const Plan>> PlanCache::plan(std::string_view script,
                                                    const std::stop_token& caller,
                                                    std::shared_ptr<Account> account) {
  {
    ReadLock lock(mutex_);
    const auto found = plans_.find(script);
    if (found != plans_.end()) {
      // A write takes the cache line from all other threads, even if nothing changes.
      std::atomic<bool>& used = found->second.used;
      if (!used.load(std::memory_order_relaxed)) used.store(true, std::memory_order_relaxed);
      return found->second.plan;
    }
  }

  CountedPlan made = TRY(make_counted(script, caller, std::move(account)));
  if (made.plan->bytes() > max_bytes_ / 8) return whole(std::move(made));
  const std::shared_ptr<const Plan> plan = std::move(made.plan);
  WriteLock lock(mutex_);
  make_room(plan->bytes());
  const auto [place, is_new] = plans_.try_emplace(plan->script().text());
  if (is_new) {
    place->second.plan = plan;
    bytes_ += plan->bytes();
  }
  return plan;
}

// Evicts plans that were not used since the last pass.
void PlanCache::make_room(size_t bytes) {
  while (bytes_ + bytes > max_bytes_ && !plans_.empty()) {
    for (auto place = plans_.begin(); place != plans_.end() && bytes_ + bytes > max_bytes_;) {
      if (place->second.used.exchange(false)) {
        ++place;
      } else {
        bytes_ -= place->second.plan->bytes();
        place = plans_.erase(place);
      }
    }
  }
}

}  // namespace kelbrant::exec
