// Why a Cypher statement or a search could not be carried out. Clients see these texts.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>

#include "base/result.h"
#include "graph/apply/effects_applier.h"
#include "graph/error.h"

namespace kelbrant::exec {

// Small, because every evaluated expression returns room for one.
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
    kOutsideScope,  // a write to a record that the caller's tags do not cover
  };

  ExecError(graph::GraphError cause);
  ExecError(graph::ApplyError cause);
  static ExecError value_conversion(std::string_view why);
  static ExecError missing_parameter(std::string_view name);
  static ExecError unbound_variable(std::string_view name);
  static ExecError type(std::string_view what);
  static ExecError arithmetic(std::string_view what);
  static ExecError invalid_uuid(std::string_view text);
  static ExecError unknown_function(std::string_view name);
  static ExecError unknown_procedure(std::string_view name);
  static ExecError unknown_fulltext_index(std::string_view name);
  static ExecError fulltext_query(std::string_view why);
  static ExecError scorer(std::string_view text);
  static ExecError aggregate_outside_aggregation();
  static ExecError delete_with_relationships();
  static ExecError pack_tagged_record();
  static ExecError unsupported(std::string_view what);
  static ExecError inference(std::string_view why);
  static ExecError outside_scope();

  Kind kind() const { return content_->kind; }
  const std::string& message() const { return content_->message; }

  // The cause of `kGraph` or `kApply`; null for the others.
  const graph::GraphError* graph_error() const {
    return std::get_if<graph::GraphError>(&content_->cause);
  }
  const graph::ApplyError* apply_error() const {
    return std::get_if<graph::ApplyError>(&content_->cause);
  }

 private:
  struct Content {
    Kind kind;
    std::string message;
    std::variant<std::monostate, graph::GraphError, graph::ApplyError> cause{};
  };

  explicit ExecError(Content content)
      : content_(std::make_shared<const Content>(std::move(content))) {}

  std::shared_ptr<const Content> content_;
};

template <typename T = void>
using ExecResult = kelbrant::Result<T, ExecError>;

}  // namespace kelbrant::exec
