// A small state machine over a real shard store. A command is a text, carried as a batch's request
// id, and stored as one row under its entry's index.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "exec/replica/data_applier.h"

namespace kelbrant::exec {

inline constexpr uint32_t kTestShard = 3;

pb::EffectsBatch command(std::string text);

// Two `ApplyBatch` functions. The second also counts, so that a command applied twice shows.
graph::Result<graph::ApplyReply> store_command(const storage::Store& store, uint32_t shard,
                                               const graph::AppliedMarker& marker,
                                               const pb::EffectsBatch& batch);
graph::Result<graph::ApplyReply> count_command(const storage::Store& store, uint32_t shard,
                                               const graph::AppliedMarker& marker,
                                               const pb::EffectsBatch& batch);

// In the order of the log.
std::vector<std::string> stored_commands(const storage::Store& store);
uint64_t counted_commands(const storage::Store& store);

}  // namespace kelbrant::exec
