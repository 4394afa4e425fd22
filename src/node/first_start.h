// The first start of a node, and what the file `node-id` of its data directory says about it:
//
//   0                              the directory belongs to node 0
//   0 starting for the first time  nobody counts yet on anything in it
//   0 has lost its disk            others count on what node 0 had before
//
// With peers, the first start lasts until one of the node's groups has begun, through restarts,
// too. So whoever has mistyped the peers can correct them.
//
// A node that starts alone in an empty directory may not be new. It may have grown to a cluster
// since, and now its disk is lost or not mounted. It would lead a second, empty cluster at the same
// address, and confirm writes that the others never get. But they greet it as a member again and
// again (`ShardHost::greet_peers`), and reach it within half a second of its being back, or one and
// a half if nothing had answered at its address. So it answers its first clients two seconds after
// its port has opened. If it is greeted before, it ends, and so does each later start until it is
// told its peers. Then it begins anew as one of them, in doubt about what it may have promised
// (docs/consensus.md). A greeting that comes later only has it print a line, as anybody who reaches
// the port can send one.

#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "raft/error.h"
#include "raft/net/transport_service.h"

namespace kelbrant::node {

enum class Past { kNone, kLost, kKnown };

// To be called before the stores are opened. Without a known past, it deletes what an earlier first
// start has left of them, as that may have made the node a cluster of its own. Fails for a node
// that has lost its disk and has no peers, and for one with another id than the directory's: it
// would not know the votes in there for its own, and could vote twice.
raft::Outcome<Past> begin_start(const std::string& dir, uint64_t id, bool has_peers);

// To be called before clients or other nodes can count on anything here: before the first entry of
// any group is acknowledged. More than one group may do so at a time.
raft::Outcome<> end_first_start(const std::string& dir, uint64_t id);

// For a new node without peers, whose port is open to other nodes and not yet to clients. Fails if
// one greets it; else its first start has ended.
raft::Outcome<> await_greeting(const std::string& dir, uint64_t id,
                               const raft::RaftTransportService& service,
                               std::chrono::milliseconds patience);

}  // namespace kelbrant::node
