// Encodes what a group stores and sends: the values of `raft/core`, mostly in the schema
// proto/kelbrant/raftlog. Decoding refuses what no member could have written, such as an unknown
// type or a membership entry whose change cannot be read.

#pragma once

#include <cstdint>
#include <vector>

#include "base/bytes.h"
#include "raft/core/message.h"
#include "raft/core/types.h"
#include "raft/error.h"

namespace kelbrant::raft {

// An entry as a log holds it.
struct LogRow {
  core::Entry entry;
  uint64_t log_size = 0;  // see the schema
};

Bytes encode(const core::Message& message);
Bytes encode(const core::Entry& entry);
Bytes encode(const LogRow& row);
Bytes encode(const core::HardState& state);
Bytes encode(const core::ConfState& conf);
Bytes encode(const core::SnapshotMeta& meta);
Bytes encode(const core::Snapshot& snapshot);

// For each of the types above.
template <typename T>
Outcome<T> decode(ByteView bytes);

// The `RaftMembership` that a state machine keeps beside its marker.
Bytes encode_membership(const core::ConfState& conf);
Outcome<core::ConfState> decode_membership(ByteView bytes);

}  // namespace kelbrant::raft
