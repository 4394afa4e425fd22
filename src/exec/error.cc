#include "exec/error.h"

#include <utility>

#include <fmt/core.h>

namespace kelbrant::exec {

ExecError::ExecError(graph::GraphError cause)
    : ExecError(Content{Kind::kGraph, cause.message(), cause}) {}

ExecError::ExecError(graph::ApplyError cause)
    : ExecError(Content{Kind::kApply, cause.message(), cause}) {}

ExecError ExecError::value_conversion(std::string_view why) {
  return ExecError(Content{Kind::kValueConversion, fmt::format("value conversion: {}", why)});
}

ExecError ExecError::missing_parameter(std::string_view name) {
  return ExecError(Content{Kind::kMissingParameter, fmt::format("parameter ${} is not set", name)});
}

ExecError ExecError::unbound_variable(std::string_view name) {
  return ExecError(
      Content{Kind::kUnboundVariable, fmt::format("variable '{}' is not bound", name)});
}

ExecError ExecError::type(std::string_view what) {
  return ExecError(Content{Kind::kType, fmt::format("type error: {}", what)});
}

ExecError ExecError::arithmetic(std::string_view what) {
  return ExecError(Content{Kind::kArithmetic, fmt::format("arithmetic error: {}", what)});
}

ExecError ExecError::invalid_uuid(std::string_view text) {
  return ExecError(Content{Kind::kInvalidUuid, fmt::format("'{}' is not a valid uuid", text)});
}

ExecError ExecError::unknown_function(std::string_view name) {
  return ExecError(Content{Kind::kUnknownFunction, fmt::format("unknown function {}()", name)});
}

ExecError ExecError::unknown_procedure(std::string_view name) {
  return ExecError(Content{Kind::kUnknownProcedure, fmt::format("unknown procedure {}", name)});
}

ExecError ExecError::unknown_fulltext_index(std::string_view name) {
  return ExecError(
      Content{Kind::kUnknownFulltextIndex, fmt::format("unknown fulltext index '{}'", name)});
}

ExecError ExecError::fulltext_query(std::string_view why) {
  return ExecError(Content{Kind::kFulltextQuery, fmt::format("fulltext query error: {}", why)});
}

ExecError ExecError::scorer(std::string_view text) {
  return ExecError(Content{Kind::kScorer, std::string(text)});
}

ExecError ExecError::aggregate_outside_aggregation() {
  return ExecError(Content{Kind::kAggregateOutsideAggregation,
                           "aggregate function used outside an aggregation context"});
}

ExecError ExecError::delete_with_relationships() {
  return ExecError(Content{Kind::kDeleteWithRelationships,
                           "cannot delete node with existing relationships (use DETACH DELETE)"});
}

ExecError ExecError::pack_tagged_record() {
  return ExecError(
      Content{Kind::kPackTaggedRecord, "normal Cypher cannot mutate Pack-tagged graph records"});
}

ExecError ExecError::unsupported(std::string_view what) {
  return ExecError(
      Content{Kind::kUnsupportedInRead, fmt::format("unsupported in read execution: {}", what)});
}

ExecError ExecError::inference(std::string_view why) {
  return ExecError(Content{Kind::kInference, fmt::format("inference backend error: {}", why)});
}

ExecError ExecError::outside_scope() {
  return ExecError(Content{Kind::kOutsideScope, "record is outside the caller's scope"});
}

}  // namespace kelbrant::exec
