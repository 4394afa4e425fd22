// The interface by which a shard's engine has batches replicated and applied. It hides the log.

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "graph/applied.h"
#include "graph/error.h"
#include "wire/pb/effects.h"

namespace kelbrant::graph {

class ApplyError {
 public:
  enum class Kind : uint8_t {
    kGraph,
    kConsensus,       // the batch may still be applied
    kLostLeadership,  // likewise; retry with the same request id
    kStaleRouting,
    kRejected,  // the batch has changed nothing, and never will
  };

  ApplyError(GraphError cause)
      : kind_(Kind::kGraph), message_(cause.message()), cause_(std::move(cause)) {}
  static ApplyError consensus(const std::string& text) {
    return {Kind::kConsensus, "raft consensus failed: " + text};
  }
  static ApplyError lost_leadership() {
    return {Kind::kLostLeadership, "raft proposal lost leadership"};
  }
  static ApplyError stale_routing() {
    return {Kind::kStaleRouting, "raft proposal used stale routing"};
  }
  // The message's text before the reason.
  static constexpr std::string_view kRejection = "committed effects batch rejected: ";
  static ApplyError rejected(const std::string& reason) {
    return {Kind::kRejected, std::string(kRejection) + reason};
  }
  // Also `kRejected`, for a batch that did not enter the log.
  static ApplyError not_proposed(const std::string& reason) {
    return {Kind::kRejected, "raft consensus failed: " + reason};
  }

  Kind kind() const { return kind_; }
  const std::string& message() const { return message_; }

  // Of `kGraph`.
  const std::optional<GraphError>& cause() const { return cause_; }

 private:
  ApplyError(Kind kind, std::string message) : kind_(kind), message_(std::move(message)) {}

  Kind kind_;
  std::string message_;
  std::optional<GraphError> cause_;
};

using ApplyOutcome = kelbrant::Result<ApplyReply, ApplyError>;

// May be called from many threads at once.
class EffectsApplier {
 public:
  virtual ~EffectsApplier() = default;

  // Proposes a batch with this write origin. Returns once it is durable and in this node's store.
  virtual ApplyOutcome apply(const pb::EffectsBatch& batch, pb::WriteOrigin origin) = 0;

  // The same for ordinary batches that were built from the store's state in `term`. They are
  // pipelined: all are proposed before it waits for the first. If one cannot be proposed in that
  // term, neither it nor those after it change anything. There is an outcome for each.
  virtual std::vector<ApplyOutcome> apply_in_term(std::span<const pb::EffectsBatch> batches,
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
  // not come that far within the timeout. `as_leader`: fails with `kLostLeadership` as soon as the
  // node does not lead.
  virtual kelbrant::Result<bool, ApplyError> catch_up(std::chrono::nanoseconds timeout,
                                                      bool as_leader) = 0;
};

}  // namespace kelbrant::graph
