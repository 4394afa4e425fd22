// Turns the statements of a script into logical plans. Pure: the same script gives the same plans.

#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "base/result.h"
#include "cypher/arena.h"
#include "cypher/parser.h"
#include "cypher/plan.h"

namespace kelbrant::cypher {

class PlanError {
 public:
  enum class Kind : uint8_t {
    kUnsupportedMergeShape,
    kNoPrecedingClause,
    kUnsupportedInChunkedBody,
    kRestatedBoundVariable,
  };

  static PlanError unsupported_merge_shape(size_t elements);
  static PlanError no_preceding_clause(std::string_view keyword);
  static PlanError unsupported_in_chunked_body(const ast::Clause& clause);
  static PlanError restated_bound_variable(std::string_view name);

  Kind kind() const { return kind_; }
  const std::string& message() const { return message_; }

 private:
  PlanError(Kind kind, std::string message) : kind_(kind), message_(std::move(message)) {}

  Kind kind_;
  std::string message_;
};

// How a read answers `… vector.similarity.cosine(n.name_embedding, $q) AS score … ORDER BY score
// DESC`.
enum class VectorScans : uint8_t {
  kOff,      // the plain plan: score every row
  kExact,    // `CosineScan`
  kIndexed,  // `HnswTopK`, which needs a LIMIT; without one, the plain plan
};

// The plans of a script, one for each statement. Immutable and shared; it holds the script, so that
// whoever holds it may keep pointers and views into both.
class Plan {
 public:
  const Script& script() const { return *script_; }
  std::span<const LogicalPlan> statements() const { return statements_; }

  // Whether any statement writes.
  bool write() const;

  // How much of the heap the plan takes, the script included.
  size_t bytes() const { return sizeof(*this) + script_->bytes() + arena_.bytes(); }

 private:
  friend Result<std::shared_ptr<const Plan>, PlanError> plan_script(std::shared_ptr<const Script>,
                                                                    VectorScans);

  std::shared_ptr<const Script> script_;
  Arena arena_;
  std::span<const LogicalPlan> statements_;
};

// The plans, or the first error.
Result<std::shared_ptr<const Plan>, PlanError> plan_script(
    std::shared_ptr<const Script> script, VectorScans vector_scans = VectorScans::kOff);

}  // namespace kelbrant::cypher
