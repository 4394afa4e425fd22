// How a shard's engine has its batches applied, without knowing of the log that they go through.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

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
  static ApplyError rejected(const std::string& reason) {
    return {Kind::kRejected, "committed effects batch rejected: " + reason};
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

// May be called from many threads at once.
class EffectsApplier {
 public:
  virtual ~EffectsApplier() = default;

  // Takes an ordinary batch, and returns once it is durable and this node's store shows it.
  virtual kelbrant::Result<ApplyReply, ApplyError> apply(const pb::EffectsBatch& batch) = 0;

  // The applied index; at least that of every batch answered so far.
  virtual uint64_t current_index() const = 0;
};

}  // namespace kelbrant::graph
