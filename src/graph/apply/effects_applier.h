// How a shard's engine has its batches applied, without knowing of the log that they go through.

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
    kLostLeadership,  // likewise; the new leader takes it again under the same request id
    kStaleRouting,
    kRejected,  // it has changed nothing, and never will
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
  // What stands in front of the reason in the message.
  static constexpr std::string_view kRejection = "committed effects batch rejected: ";
  static ApplyError rejected(const std::string& reason) {
    return {Kind::kRejected, std::string(kRejection) + reason};
  }
  // The same for a batch that the group does not take into its log.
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

  // Takes a batch that has this write origin, and returns once it is durable and this node's store
  // shows it.
  virtual ApplyOutcome apply(const pb::EffectsBatch& batch, pb::WriteOrigin origin) = 0;

  // The same for ordinary batches that were built from what the store held in a term of the group.
  // All are on their way before it waits for the first. One that cannot be proposed in that term,
  // or whose predecessor could not be, changes nothing. There is an outcome for each.
  virtual std::vector<ApplyOutcome> apply_in_term(std::span<const pb::EffectsBatch> batches,
                                                  uint64_t term) = 0;

  // The applied index; at least that of every batch answered so far.
  virtual uint64_t current_index() const = 0;
  virtual uint64_t committed_index() const = 0;

  virtual bool is_leader() const = 0;
  // Of any node, if it is known.
  virtual std::optional<uint64_t> leader() const = 0;

  // Whether this node leads, and its store shows all that any node has answered before the call.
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
