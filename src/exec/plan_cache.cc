#include "exec/plan_cache.h"

#include <utility>

namespace kelbrant::exec {

using cypher::Plan;

EngineResult<std::shared_ptr<const Plan>> make_plan(std::string_view script) {
  return TRY(cypher::plan_script(TRY(cypher::parse_script(script)), cypher::VectorScans::kExact));
}

EngineResult<std::shared_ptr<const Plan>> PlanCache::plan(std::string_view script) {
  {
    ReadLock lock(mutex_);
    const auto found = plans_.find(script);
    if (found != plans_.end()) {
      // Whoever writes the flag takes its cache line from all others.
      std::atomic<bool>& used = found->second.used;
      if (!used.load(std::memory_order_relaxed)) used.store(true, std::memory_order_relaxed);
      return found->second.plan;
    }
  }

  std::shared_ptr<const Plan> plan = TRY(make_plan(script));
  if (plan->bytes() > max_bytes_ / 8) return plan;
  WriteLock lock(mutex_);
  make_room(plan->bytes());
  const auto [place, is_new] = plans_.try_emplace(plan->script().text());
  if (is_new) {
    place->second.plan = plan;
    bytes_ += plan->bytes();
  }
  return plan;
}

// Spares each plan once for having been used.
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
