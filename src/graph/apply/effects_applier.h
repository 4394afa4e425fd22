// The interface by which a shard's engine has batches replicated and applied. It hides the log.

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "graph/applied.h"
#include "wire/pb/effects.h"

namespace kelbrant::graph {

// The error of a batch that was committed, but has changed nothing, and never will. Its message
// begins with `kRejection`; the reason follows.
inline constexpr std::string_view kRejection = "committed effects batch rejected: ";
inline Error rejected(const std::string& reason) {
  return {Error::kRejected, std::string(kRejection) + reason};
}

// May be called from many threads at once.
class EffectsApplier {
 public:
  virtual ~EffectsApplier() = default;

  // Proposes a batch with this write origin. Returns once it is durable and in this node's store.
  virtual Result<ApplyReply> apply(const pb::EffectsBatch& batch, pb::WriteOrigin origin) = 0;

  // The same for ordinary batches that were built from the store's state in `term`. They are
  // pipelined: all are proposed before it waits for the first. If one cannot be proposed in that
  // term, neither it nor those after it change anything. There is an outcome for each.
  virtual std::vector<Result<ApplyReply>> apply_in_term(std::span<const pb::EffectsBatch> batches,
                                                        uint64_t term) = 0;

  // The applied index; at least that of every batch answered so far.
  virtual uint64_t current_index() const = 0;
  virtual uint64_t committed_index() const = 0;

  virtual bool is_leader() const = 0;
  // The id of the leading node, if it is known.
  virtual std::optional<uint64_t> leader() const = 0;

  // Whether this node leads, and its store shows every write that was answered before the call.
  virtual bool has_newest_state() const = 0;

  // It grows with every election.
  virtual uint64_t term() const = 0;

  // Returns once this node's store shows all that was committed before the call, or false if it has
  // not come that far within the timeout. `as_leader`: fails with `kNotLeader` as soon as the
  // node does not lead.
  virtual Result<bool> catch_up(std::chrono::nanoseconds timeout, bool as_leader) = 0;
};

}  // namespace kelbrant::graph
