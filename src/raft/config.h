// The configuration of a Raft group, from the node's startup settings ("settings/catalog.h").

#pragma once

#include <chrono>
#include <cstdint>

#include "raft/core/config.h"
#include "raft/types.h"

namespace kelbrant::raft {

inline constexpr std::chrono::milliseconds kTickInterval{10};

// The most that a message between nodes takes beyond the `Entry::size` of its entries.
inline constexpr uint64_t kMessageOverhead = 128;

// The heartbeat and the two election timeouts are each raised until they are longer than the one
// before.
core::Config driver_config(NodeId node);

// The largest message that a node takes from another.
uint64_t max_raft_message_bytes();

// Whether members can send each other a command of this size.
bool fits_a_message(uint64_t command_bytes, uint64_t max_message_bytes = max_raft_message_bytes());

// How long the fetch of one image may take: longer if it is large, as a failed one starts anew.
std::chrono::duration<uint64_t> fetch_timeout(uint64_t bytes = 0);

}  // namespace kelbrant::raft
