#include "exec/engine_error.h"

#include <utility>

#include <fmt/core.h>

#include "cypher/planner.h"

namespace kelbrant::exec {

EngineError::EngineError(const cypher::ParseError& error)
    : EngineError(Kind::kParse,
                  fmt::format("parse error at byte {}: {}", error.span().begin, error.message())) {
  parse_error_ = error;
}

EngineError::EngineError(const cypher::PlanError& error)
    : EngineError(Kind::kPlan, error.message()) {}

EngineError EngineError::read_barrier(std::string_view why) {
  return {Kind::kReadBarrier, fmt::format("linearizable read barrier failed: {}", why)};
}

EngineError EngineError::snapshot_installing(uint32_t shard) {
  return {
      Kind::kSnapshotInstalling,
      fmt::format("shard {} is installing a snapshot; a stale read cannot be served yet", shard)};
}

EngineError EngineError::not_leader(Leader leader) {
  EngineError error = ExecError(graph::ApplyError::lost_leadership());
  error.leader_ = std::move(leader);
  return error;
}

bool EngineError::may_be_done() const {
  using Kind = graph::ApplyError::Kind;
  if (leader_ || !exec_error_) return false;
  const std::optional<Kind> kind = exec_error_->apply_kind();
  return kind == Kind::kConsensus || kind == Kind::kLostLeadership;
}

EngineError EngineError::fanout(std::string_view why) {
  return {Kind::kFanout, fmt::format("cross-shard aggregate cannot be merged from per-shard "
                                     "partials: {}; scope the query with a group_id",
                                     why)};
}

}  // namespace kelbrant::exec
