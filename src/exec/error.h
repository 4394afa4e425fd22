// Why a Cypher statement or a search could not run. Clients see these texts.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "graph/apply/effects_applier.h"
#include "graph/error.h"
#include "storage/pvalue.h"

namespace kelbrant::exec {

class ExecError {
 public:
  enum class Kind : uint8_t {
    kGraph,
    kApply,
    kValueConversion,
    kMissingParameter,
    kUnboundVariable,
    kType,
    kArithmetic,
    kInvalidUuid,
    kUnknownFunction,
    kUnknownProcedure,
    kUnknownFulltextIndex,
    kFulltextQuery,
    kScorer,
    kAggregateOutsideAggregation,
    kDeleteWithRelationships,
    kPackTaggedRecord,
    kUnsupportedInRead,
    kInference,
    kOutsideScope,
    kAbandoned,
    kChangedMeanwhile,
    kRequestIdInUse,
    kOutOfMemory,
  };

  ExecError(const graph::GraphError& cause);
  ExecError(const rivize::Error& cause) : ExecError(graph::GraphError(cause)) {}
  ExecError(const graph::ApplyError& cause);
  ExecError(const storage::PValueConversionError& cause);

  static ExecError missing_parameter(std::string_view name);
  static ExecError unbound_variable(std::string_view name);
  static ExecError type(std::string_view what);
  static ExecError value_too_large();
  static ExecError row_too_large();
  static ExecError integer_overflow();
  static ExecError invalid_uuid(std::string_view text);
  static ExecError unknown_function(std::string_view name);
  static ExecError unknown_procedure(std::string_view name);
  static ExecError unknown_fulltext_index(std::string_view name);
  static ExecError fulltext_query(std::string_view what);
  static ExecError scorer(std::string text) { return {Kind::kScorer, std::move(text)}; }
  static ExecError aggregate_outside_aggregation();
  static ExecError delete_with_relationships();
  static ExecError pack_tagged_record();
  static ExecError unsupported(std::string_view what);
  static ExecError inference(std::string_view what);
  static ExecError outside_scope();
  // The caller no longer waits for the answer.
  static ExecError abandoned();
  // By writers that have overtaken the script (write_gate.h).
  static ExecError changed_meanwhile();
  static ExecError request_id_in_use();
  static ExecError query_too_large(uint64_t most_bytes);
  static ExecError too_many_large_queries();

  Kind kind() const { return kind_; }
  const std::string& message() const { return message_; }

  // Of `kGraph`, and of a `kApply` that came from the graph.
  std::optional<graph::GraphError::Kind> graph_kind() const { return graph_kind_; }
  // Of `kApply`.
  std::optional<graph::ApplyError::Kind> apply_kind() const { return apply_kind_; }

 private:
  ExecError(Kind kind, std::string message) : kind_(kind), message_(std::move(message)) {}

  Kind kind_;
  std::optional<graph::GraphError::Kind> graph_kind_;
  std::optional<graph::ApplyError::Kind> apply_kind_;
  std::string message_;
};

template <typename T = void>
using Result = kelbrant::Result<T, ExecError>;

}  // namespace kelbrant::exec
