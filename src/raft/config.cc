#include "raft/config.h"

#include <algorithm>
#include <limits>

#include "base/random.h"
#include "settings/startup.h"

namespace kelbrant::raft {
namespace {

// In whole ticks, rounded up.
uint64_t ticks_of(settings::Setting setting) {
  return (settings::startup_number(setting) - 1) / kTickInterval.count() + 1;
}

}  // namespace

core::Config driver_config(NodeId node) {
  core::Config config{.id = node, .seed = fresh_seed()};
  config.heartbeat_ticks = ticks_of("raft.heartbeat_ms");
  config.election_min_ticks =
      std::max(ticks_of("raft.election.min_ms"), config.heartbeat_ticks + 1);
  config.election_max_ticks =
      std::max(ticks_of("raft.election.max_ms"), config.election_min_ticks + 1);
  // Never longer than by default: so nodes may get a longer timeout one after the other.
  config.lease_ticks = std::min(config.lease_ticks, config.election_min_ticks);
  // Otherwise, with the smallest `raft.max_message_mb`, peers would refuse a full append.
  config.max_append_bytes =
      std::min(config.max_append_bytes, max_raft_message_bytes() - kMessageOverhead);
  return config;
}

uint64_t max_raft_message_bytes() {
  constexpr uint64_t kLargest = std::numeric_limits<uint64_t>::max();
  const uint64_t mebibytes = settings::startup_number("raft.max_message_mb");
  return mebibytes > kLargest >> 20 ? kLargest : mebibytes << 20;
}

bool fits_a_message(uint64_t command_bytes, uint64_t max_message_bytes) {
  return command_bytes + Entry::kOverhead + kMessageOverhead <= max_message_bytes;
}

std::chrono::duration<uint64_t> fetch_timeout(uint64_t bytes) {
  // Any larger number would overflow the clock.
  constexpr uint64_t kLongest = std::numeric_limits<uint32_t>::max();
  const uint64_t setting = settings::startup_number("raft.snapshot_fetch_timeout_secs");
  return std::chrono::duration<uint64_t>(
      std::min(std::min(setting, kLongest) + (bytes >> 20), kLongest));
}

}  // namespace kelbrant::raft
