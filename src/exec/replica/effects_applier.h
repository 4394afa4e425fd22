// Has effects batches replicated and applied by the Raft group of their shard. It hides the log.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "graph/applied.h"
#include "raft/error.h"
#include "raft/types.h"
#include "wire/pb/effects.h"

namespace kelbrant::raft {
class RaftNode;
}

namespace kelbrant::exec {

// The error of a batch that was committed, but has changed nothing, and never will. Its message
// begins with `kRejection`; the reason follows.
inline constexpr std::string_view kRejection = "committed effects batch rejected: ";
inline Error rejected(const std::string& reason) {
  return {Error::kRejected, std::string(kRejection) + reason};
}

// Decodes what the state machine has replied to a batch.
Result<graph::ApplyReply> to_apply_outcome(const raft::Result<raft::Applied>& applied);

// May be called from many threads at once.
class EffectsApplier {
 public:
  explicit EffectsApplier(std::shared_ptr<raft::RaftNode> node) : node_(std::move(node)) {}

  // Proposes batches that were built from the store's state in `term`, all before it waits for the
  // first, and returns once they are durable and in this node's store. If one cannot be proposed in
  // that term, neither it nor those after it change anything. There is an outcome for each.
  std::vector<Result<graph::ApplyReply>> apply_in_term(std::span<const pb::EffectsBatch> batches,
                                                       uint64_t term) const;

  // The applied index; at least that of every batch answered so far.
  uint64_t current_index() const;
  uint64_t committed_index() const;

  bool is_leader() const;
  // The id of the leading node, if it is known.
  std::optional<uint64_t> leader() const;

  // Whether this node leads, and its store shows every write that was answered before the call.
  bool has_newest_state() const;

  // It grows with every election.
  uint64_t term() const;

  // Returns once this node's store shows all that was committed before the call, or false if it has
  // not come that far within the timeout. `as_leader`: fails with `kNotLeader` as soon as the
  // node does not lead.
  Result<bool> catch_up(std::chrono::nanoseconds timeout, bool as_leader) const;

 private:
  const std::shared_ptr<raft::RaftNode> node_;
};

}  // namespace kelbrant::exec
