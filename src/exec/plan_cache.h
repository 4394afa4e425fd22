// Caches plans by the text of their script, since clients send the same scripts again and again. A
// plan in use is shared, so the cache may evict it meanwhile.

#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <stop_token>
#include <string_view>
#include <unordered_map>

#include "base/ledger.h"
#include "base/threads/mutex.h"
#include "cypher/planner.h"
#include "exec/error.h"

namespace kelbrant::exec {

// Parses and plans a script for any shard. A large plan counts as memory of `account` as long as it
// lives (query_memory.h), so too large a script is an error. Fails once `caller` is stopped.
Result<std::shared_ptr<const cypher::Plan>> make_plan(std::string_view script,
                                                      const std::stop_token& caller = {},
                                                      std::shared_ptr<Account> account = {});

// Whether the script changes the graph. True also if it cannot be parsed or is too large.
bool may_write(std::string_view script);

// Thread-safe.
class PlanCache {
 public:
  explicit PlanCache(size_t max_bytes = 16 << 20) : max_bytes_(max_bytes) {}

  // Errors are not cached.
  Result<std::shared_ptr<const cypher::Plan>> plan(std::string_view script,
                                                   const std::stop_token& caller = {},
                                                   std::shared_ptr<Account> account = {})
      EXCLUDES(mutex_);

 private:
  struct Entry {
    std::shared_ptr<const cypher::Plan> plan;
    std::atomic<bool> used = false;  // since `make_room` last passed it
  };

  void make_room(size_t bytes) REQUIRES(mutex_);

  const size_t max_bytes_;
  SharedMutex mutex_;
  std::unordered_map<std::string_view, Entry> plans_ GUARDED_BY(mutex_);  // keys lie in the plans
  size_t bytes_ GUARDED_BY(mutex_) = 0;
};

}  // namespace kelbrant::exec
