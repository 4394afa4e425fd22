// The settings that a group runs with, and the environment variables that tune them. A variable
// that is unset, 0 or no number has its default.

#pragma once

#include <chrono>
#include <cstdint>

#include "raft/core/config.h"
#include "raft/types.h"

namespace kelbrant::raft {

inline constexpr std::chrono::milliseconds kTickInterval{10};

// What a message between nodes takes at most beside the `Entry::size` of its entries.
inline constexpr uint64_t kMessageOverhead = 128;

// KELBRANT_RAFT_HEARTBEAT_MS (200), KELBRANT_RAFT_ELECTION_MIN_MS (1000) and
// KELBRANT_RAFT_ELECTION_MAX_MS (2000), each raised until it is longer than the one before.
core::Config driver_config(NodeId node);

// The variable's milliseconds in whole ticks, rounded up.
uint64_t ticks_from_env(const char* name, uint64_t default_ms);

// The largest message that a node takes from another: KELBRANT_RAFT_MAX_MSG_MB (16).
uint64_t max_raft_message_bytes();

// How long the fetch of one image may take: KELBRANT_RAFT_SNAPSHOT_FETCH_TIMEOUT_S (300).
std::chrono::duration<uint64_t> fetch_timeout();

}  // namespace kelbrant::raft
