#include "exec/error.h"

#include <fmt/core.h>

namespace kelbrant::exec {

ExecError::ExecError(const graph::GraphError& cause) : ExecError(Kind::kGraph, cause.message()) {
  graph_kind_ = cause.kind();
}

ExecError::ExecError(const graph::ApplyError& cause) : ExecError(Kind::kApply, cause.message()) {
  apply_kind_ = cause.kind();
  if (cause.cause()) graph_kind_ = cause.cause()->kind();
}

ExecError::ExecError(const storage::PValueConversionError& cause)
    : ExecError(Kind::kValueConversion, "value conversion: " + cause.message()) {}

ExecError ExecError::missing_parameter(std::string_view name) {
  return {Kind::kMissingParameter, fmt::format("parameter ${} is not set", name)};
}

ExecError ExecError::unbound_variable(std::string_view name) {
  return {Kind::kUnboundVariable, fmt::format("variable '{}' is not bound", name)};
}

ExecError ExecError::type(std::string_view what) {
  return {Kind::kType, fmt::format("type error: {}", what)};
}

ExecError ExecError::value_too_large() { return type("a value takes more than 256 MiB"); }

ExecError ExecError::row_too_large() { return type("a row takes more than 256 MiB"); }

ExecError ExecError::integer_overflow() {
  return {Kind::kArithmetic, "arithmetic error: integer overflow"};
}

ExecError ExecError::invalid_uuid(std::string_view text) {
  return {Kind::kInvalidUuid, fmt::format("'{}' is not a valid uuid", text)};
}

ExecError ExecError::unknown_function(std::string_view name) {
  return {Kind::kUnknownFunction, fmt::format("unknown function {}()", name)};
}

ExecError ExecError::unknown_procedure(std::string_view name) {
  return {Kind::kUnknownProcedure, fmt::format("unknown procedure {}", name)};
}

ExecError ExecError::unknown_fulltext_index(std::string_view name) {
  return {Kind::kUnknownFulltextIndex, fmt::format("unknown fulltext index '{}'", name)};
}

ExecError ExecError::fulltext_query(std::string_view what) {
  return {Kind::kFulltextQuery, fmt::format("fulltext query error: {}", what)};
}

ExecError ExecError::aggregate_outside_aggregation() {
  return {Kind::kAggregateOutsideAggregation,
          "aggregate function used outside an aggregation context"};
}

ExecError ExecError::delete_with_relationships() {
  return {Kind::kDeleteWithRelationships,
          "cannot delete node with existing relationships (use DETACH DELETE)"};
}

ExecError ExecError::pack_tagged_record() {
  return {Kind::kPackTaggedRecord, "normal Cypher cannot mutate Pack-tagged graph records"};
}

ExecError ExecError::unsupported(std::string_view what) {
  return {Kind::kUnsupportedInRead, fmt::format("unsupported in read execution: {}", what)};
}

ExecError ExecError::inference(std::string_view what) {
  return {Kind::kInference, fmt::format("inference backend error: {}", what)};
}

ExecError ExecError::outside_scope() {
  return {Kind::kOutsideScope, "record is outside the caller's scope"};
}

ExecError ExecError::abandoned() {
  return {Kind::kAbandoned, "the caller no longer waits for the answer"};
}

ExecError ExecError::changed_meanwhile() {
  return {
      Kind::kChangedMeanwhile,
      "while the script ran, others changed the same records: run it again, or change less at a "
      "time with CALL { … } IN TRANSACTIONS"};
}

ExecError ExecError::request_id_in_use() {
  return {
      Kind::kRequestIdInUse,
      "this request_id belongs to another script or to other parameters, which were carried out "
      "within the last day: choose a new one"};
}

ExecError ExecError::query_too_large(uint64_t most_bytes) {
  return {Kind::kOutOfMemory,
          fmt::format("the query keeps more than {} MiB in memory at a time", most_bytes >> 20)};
}

ExecError ExecError::too_many_large_queries() {
  return {Kind::kOutOfMemory, "too many large queries at a time"};
}

}  // namespace kelbrant::exec
