// Has effects batches replicated and applied by the Raft group of their shard.

#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "graph/applied.h"
#include "raft/raft_node.h"
#include "wire/pb/effects.h"

namespace kelbrant::exec {

// Of a batch that every replica has rejected: it has changed nothing, and never will. The text
// begins with `kCommittedRejection`.
Error committed_rejection(std::string_view reason);
inline constexpr std::string_view kCommittedRejection = "committed effects batch rejected: ";

// Decodes what the state machine has replied to a batch.
Result<graph::ApplyReply> to_apply_outcome(const raft::Result<raft::Applied>& applied);

// Fails unless all batches have the origin that their writer may use.
Result<> check_origin(std::span<const pb::EffectsBatch> batches, pb::WriteOrigin origin);

// Proposes encoded batches that were built from the store's state in `term`, all before it waits
// for the first, and returns once they are durable and in this node's store. If one cannot be
// proposed in that term, neither it nor those after it change anything. There is an outcome for
// each.
std::vector<Result<graph::ApplyReply>> apply_in_term(const raft::RaftNode& group,
                                                     std::vector<Bytes> batches, uint64_t term);

}  // namespace kelbrant::exec
