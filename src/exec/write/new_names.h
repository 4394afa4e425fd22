// The labels and relationship types that a script may give to records, but for those that it
// computes.

#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "cypher/plan.h"

namespace kelbrant::exec {

struct NewNames {
  std::vector<std::string_view> labels;
  std::vector<std::string_view> etypes;
};

// In the order of the clauses, with repetitions.
NewNames names_in(std::span<const cypher::LogicalPlan> statements);

}  // namespace kelbrant::exec
