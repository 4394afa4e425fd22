// The configuration of a Raft group, from the node's startup settings ("settings/catalog.h").

#pragma once

#include <chrono>
#include <cstdint>

#include "raft/core/config.h"
#include "raft/core/message.h"
#include "raft/types.h"

namespace kelbrant::raft {

inline constexpr std::chrono::milliseconds kTickInterval{10};

// The most that a message between nodes takes beyond the `Entry::size` of its entries.
inline constexpr uint64_t kMessageOverhead = 128;

// The heartbeat and the two election timeouts are each raised until they are longer than the one
// before.
core::Config driver_config(NodeId node);

// The largest message that nodes take from each other, whatever their settings: if one refused an
// entry of another's log, nothing behind it would ever commit.
inline constexpr uint64_t kMaxMessageBytes = 256 << 20;

// The largest message in which a node sends on what its callers write, as the node is told.
uint64_t max_raft_message_bytes();

// Whether a command of this size fits into such a message.
bool fits_a_message(uint64_t command_bytes, uint64_t max_message_bytes);

// How long a message may take on its way: longer if it is large, or it would never arrive.
std::chrono::seconds delivery_timeout(const core::Message& message);

// How long the fetch of one image may take: longer if it is large, as a failed one starts anew.
std::chrono::duration<uint64_t> fetch_timeout(uint64_t bytes = 0);

}  // namespace kelbrant::raft
