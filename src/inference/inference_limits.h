// How many tokens background work may spend for each group.

#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/threads/mutex.h"

namespace kelbrant::inference {

// Any thread may use it.
class InferenceLimits {
 public:
  struct Use {
    uint64_t used = 0;
    uint64_t budget = 0;
    bool operator==(const Use&) const = default;
  };

  // What was used already still counts against a new budget.
  void ensure_budget(std::string_view key, uint64_t budget) {
    const MutexLock lock(mutex_);
    uses_[std::string(key)].budget = budget;
  }

  // Nothing while there is something left, or no budget was set.
  std::optional<Use> over_budget(std::string_view key) const {
    const MutexLock lock(mutex_);
    const auto found = uses_.find(key);
    if (found == uses_.end() || found->second.used < found->second.budget) return std::nullopt;
    return found->second;
  }

  void debit(std::string_view key, uint64_t tokens) {
    const MutexLock lock(mutex_);
    const auto found = uses_.find(key);
    if (found == uses_.end()) return;
    uint64_t& used = found->second.used;
    used += std::min(tokens, std::numeric_limits<uint64_t>::max() - used);
  }

 private:
  mutable Mutex mutex_;
  std::map<std::string, Use, std::less<>> uses_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::inference
