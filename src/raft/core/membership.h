// Arithmetic on configurations: quorums and membership changes.

#pragma once

#include <cstdint>
#include <vector>

#include "base/function_ref.h"
#include "raft/core/error.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

// The largest value that a majority of the voters has reached, and in a joint configuration a
// majority of the outgoing ones too. Used for log indexes, heartbeat rounds, times and votes.
uint64_t quorum_value(const ConfState& conf, FunctionRef<uint64_t(NodeId)> value_of);

// Ascending. In a joint configuration also the outgoing voters.
std::vector<NodeId> voters_of(const ConfState& conf);
// With the learners.
std::vector<NodeId> members_of(const ConfState& conf);

// With every list ascending and free of repeats.
ConfState normalized(ConfState conf);

// The configuration after the change in this entry.
Result<ConfState> changed(const ConfState& conf, const Entry& entry);
// The same for the next change in a log; without one, the configuration itself.
ConfState next_conf(const ConfState& conf, const Entry* change);

}  // namespace kelbrant::raft::core
