// A small state machine over a real shard store. A command is a text, carried as a batch's request
// id, and stored as one row under its entry's index.

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "exec/replica/data_applier.h"
#include "exec/replica/proposals.h"

namespace kelbrant::exec {

inline constexpr uint32_t kTestShard = 3;

pb::EffectsBatch command(std::string text);

// Has the batch applied, in whatever term the group is.
Result<graph::ApplyReply> apply(const raft::RaftNode& group, const pb::EffectsBatch& batch);

using ApplyBatch = std::function<Result<graph::ApplyReply>(
    const storage::Store& store, uint32_t shard, const graph::AppliedMarker& marker,
    const pb::EffectsBatch& batch)>;

// Both store the command. The second also counts, so that tests notice one applied twice.
Result<graph::ApplyReply> store_command(const storage::Store& store, uint32_t shard,
                                        const graph::AppliedMarker& marker,
                                        const pb::EffectsBatch& batch);
Result<graph::ApplyReply> count_command(const storage::Store& store, uint32_t shard,
                                        const graph::AppliedMarker& marker,
                                        const pb::EffectsBatch& batch);

// Applies each batch with such a function.
class TestMachine final : public graph::StateMachine {
 public:
  explicit TestMachine(ApplyBatch apply_batch) : apply_batch_(std::move(apply_batch)) {}

  Result<graph::ApplyReply> apply_committed(const storage::Store& store, uint32_t shard,
                                            const graph::AppliedMarker& marker,
                                            const pb::EffectsBatch& batch) override {
    return apply_batch_(store, shard, marker, batch);
  }

 private:
  const ApplyBatch apply_batch_;
};

// In the order of the log.
std::vector<std::string> stored_commands(const storage::Store& store);
uint64_t counted_commands(const storage::Store& store, uint32_t shard = kTestShard);

}  // namespace kelbrant::exec
