// The plans of the scripts that clients send again and again, by the text of the script. Whoever
// uses a plan shares it, so that it may leave the cache meanwhile.

#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <stop_token>
#include <string_view>
#include <unordered_map>

#include "base/threads/mutex.h"
#include "cypher/planner.h"
#include "exec/engine_error.h"

namespace kelbrant::exec {

// Parses and plans a script for any shard. As long as the plan is held, the memory of queries has
// less room, and too large a script finds none. It is given up once the caller has left.
EngineResult<std::shared_ptr<const cypher::Plan>> make_plan(std::string_view script,
                                                            const std::stop_token& caller = {});

// Whether the script changes the graph. One that nobody can read, or that finds no room, might.
bool may_write(std::string_view script);

// For any number of threads.
class PlanCache {
 public:
  explicit PlanCache(size_t max_bytes = 16 << 20) : max_bytes_(max_bytes) {}

  // Scripts at fault are not remembered.
  EngineResult<std::shared_ptr<const cypher::Plan>> plan(std::string_view script,
                                                         const std::stop_token& caller = {})
      EXCLUDES(mutex_);

 private:
  struct Entry {
    std::shared_ptr<const cypher::Plan> plan;
    std::atomic<bool> used = false;  // since it was last spared
  };

  void make_room(size_t bytes) REQUIRES(mutex_);

  const size_t max_bytes_;
  SharedMutex mutex_;
  std::unordered_map<std::string_view, Entry> plans_ GUARDED_BY(mutex_);  // keys lie in the plans
  size_t bytes_ GUARDED_BY(mutex_) = 0;
};

}  // namespace kelbrant::exec
