// Why the engine of a shard did not do what it was asked. Clients see these texts.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "cypher/position.h"
#include "exec/error.h"
#include "exec/search/error.h"
#include "raft/error.h"
#include "rivize/error.h"

namespace kelbrant::cypher {
class PlanError;
}

namespace kelbrant::exec {

class EngineError {
 public:
  enum class Kind : uint8_t {
    kParse,
    kPlan,
    kExec,
    kVesk,
    kRaft,
    kReadBarrier,
    kSnapshotInstalling,
    kSearch,
    kFanout,
  };

  EngineError(const cypher::ParseError& error);
  EngineError(const cypher::PlanError& error);
  EngineError(ExecError cause) : EngineError(Kind::kExec, cause.message()) {
    exec_error_ = std::move(cause);
  }
  EngineError(const rivize::Error& error) : EngineError(Kind::kVesk, error.message()) {}
  EngineError(const raft::Error& error) : EngineError(Kind::kRaft, error.message()) {}
  static EngineError read_barrier(std::string_view why);
  static EngineError snapshot_installing(uint32_t shard);

  // `not_leader`: this node does not lead the shard, and has done nothing. Holds what it knows of
  // the node that does.
  struct Leader {
    uint64_t node = 0;
    std::string address = {};
  };
  static EngineError not_leader(Leader leader);
  EngineError(search::SearchError cause) : EngineError(Kind::kSearch, cause.message()) {
    search_error_ = std::move(cause);
  }
  static EngineError fanout(std::string_view why);

  Kind kind() const { return kind_; }
  const std::string& message() const { return message_; }

  // Whether what was to be written may be written nevertheless, now or later.
  bool may_be_done() const;

  // These four are null unless the error is of their kind. This one is of `not_leader`.
  const Leader* leader() const { return leader_ ? &*leader_ : nullptr; }

  const ExecError* exec_error() const { return exec_error_ ? &*exec_error_ : nullptr; }

  const search::SearchError* search_error() const {
    return search_error_ ? &*search_error_ : nullptr;
  }

  // With the place in the script.
  const cypher::ParseError* parse_error() const { return parse_error_ ? &*parse_error_ : nullptr; }

 private:
  EngineError(Kind kind, std::string message) : kind_(kind), message_(std::move(message)) {}

  Kind kind_;
  std::string message_;
  std::optional<Leader> leader_;
  std::optional<ExecError> exec_error_;
  std::optional<search::SearchError> search_error_;
  std::optional<cypher::ParseError> parse_error_;
};

template <typename T = void>
using EngineResult = kelbrant::Result<T, EngineError>;

}  // namespace kelbrant::exec
