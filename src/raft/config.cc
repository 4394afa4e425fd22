#include "raft/config.h"

#include <algorithm>
#include <limits>

#include "base/random.h"
#include "settings/startup.h"

namespace kelbrant::raft {
namespace {

// In whole ticks, rounded up.
uint64_t ticks_of(settings::WholeNumber setting) {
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
  return config;
}

uint64_t max_raft_message_bytes() {
  return std::min(settings::startup_number("raft.max_message_mb"), kMaxMessageBytes >> 20) << 20;
}

bool fits_a_message(uint64_t command_bytes, uint64_t max_message_bytes) {
  return command_bytes + Entry::kOverhead + kMessageOverhead <= max_message_bytes;
}

std::chrono::seconds delivery_timeout(const core::Message& message) {
  constexpr std::chrono::seconds kUsual{5}, kSnapshot{180};
  if (message.type == core::MessageType::kSnapshot) return kSnapshot;
  return kUsual + std::chrono::seconds(core::total_size(message.entries) >> 20);
}

std::chrono::duration<uint64_t> fetch_timeout(uint64_t bytes) {
  // Any larger number would overflow the clock.
  constexpr uint64_t kLongest = std::numeric_limits<uint32_t>::max();
  const uint64_t setting = settings::startup_number("raft.snapshot_fetch_timeout_secs");
  return std::chrono::duration<uint64_t>(
      std::min(std::min(setting, kLongest) + (bytes >> 20), kLongest));
}

}  // namespace kelbrant::raft
