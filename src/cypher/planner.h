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
  friend Result<std::shared_ptr<const Plan>> plan_script(std::shared_ptr<const Script>,
                                                         VectorScans);

  std::shared_ptr<const Script> script_;
  Arena arena_;
  std::span<const LogicalPlan> statements_;
};

// The plans, or the first error.
Result<std::shared_ptr<const Plan>> plan_script(std::shared_ptr<const Script> script,
                                                VectorScans vector_scans = VectorScans::kOff);

}  // namespace kelbrant::cypher
