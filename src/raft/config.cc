#include "raft/config.h"

#include <algorithm>
#include <limits>

#include "base/env.h"
#include "base/random.h"

namespace kelbrant::raft {

core::Config driver_config(NodeId node) {
  core::Config config{.id = node, .seed = fresh_seed()};
  config.heartbeat_ticks = ticks_from_env("KELBRANT_RAFT_HEARTBEAT_MS", 200);
  config.election_min_ticks =
      std::max(ticks_from_env("KELBRANT_RAFT_ELECTION_MIN_MS", 1000), config.heartbeat_ticks + 1);
  config.election_max_ticks = std::max(ticks_from_env("KELBRANT_RAFT_ELECTION_MAX_MS", 2000),
                                       config.election_min_ticks + 1);
  // Under the smallest ceiling, a full append would be a few bytes more than a peer takes.
  config.max_append_bytes =
      std::min(config.max_append_bytes, max_raft_message_bytes() - kMessageOverhead);
  return config;
}

uint64_t ticks_from_env(const char* name, uint64_t default_ms) {
  return (env_positive(name, default_ms) - 1) / kTickInterval.count() + 1;
}

uint64_t max_raft_message_bytes() {
  constexpr uint64_t kLargest = std::numeric_limits<uint64_t>::max();
  const uint64_t mebibytes = env_positive("KELBRANT_RAFT_MAX_MSG_MB", 16);
  return mebibytes > kLargest >> 20 ? kLargest : mebibytes << 20;
}

std::chrono::duration<uint64_t> fetch_timeout() {
  return std::chrono::duration<uint64_t>(
      env_positive("KELBRANT_RAFT_SNAPSHOT_FETCH_TIMEOUT_S", 300));
}

}  // namespace kelbrant::raft
