// Why a dream job could not be queued, or a step of one failed. The text of the last failure is
// kept in the row of a job that is given up, where operators read it.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "exec/engine_error.h"
#include "graph/error.h"

namespace kelbrant::dream {

class DreamError {
 public:
  enum class Kind : uint8_t {
    kGraph,
    kCommit,
    kUnknownOp,
    kImmutable,
    kMalformedUuid,  // and other stored records that no step can work on
    kStageFailed,
  };

  DreamError(const graph::GraphError& cause);
  DreamError(const rivize::Error& cause) : DreamError(graph::GraphError(cause)) {}

  // A batch that was not committed, be it that the builder refused or the state machine.
  static DreamError commit(const exec::EngineError& cause);
  static DreamError unknown_op(int32_t op);
  static DreamError immutable(std::string_view group_id);
  static DreamError malformed_uuid(std::string_view what);
  static DreamError stage_failed(std::string_view what);

  Kind kind() const { return kind_; }
  const std::string& message() const { return message_; }

  // Whether the job itself is at fault: then it is given up after some attempts. Otherwise this
  // node cannot work on the shard now, and the next leader goes on from what is stored.
  bool is_fault_of_job() const { return is_fault_of_job_; }

 private:
  DreamError(Kind kind, std::string message, bool is_fault_of_job = true)
      : kind_(kind), is_fault_of_job_(is_fault_of_job), message_(std::move(message)) {}

  Kind kind_;
  bool is_fault_of_job_;
  std::string message_;
};

template <typename T = void>
using Result = kelbrant::Result<T, DreamError>;

}  // namespace kelbrant::dream
