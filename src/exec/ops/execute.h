// Runs one statement to its end.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "cypher/plan.h"
#include "exec/ops/operator.h"

namespace kelbrant::exec {

struct Table {
  // None if the statement ends without a RETURN. Its rows then hold all that it has bound.
  std::vector<std::string> columns;
  std::vector<Row> rows;

  // What it takes to merge this with the answers of other shards (fanout.h): the values by which
  // each row was sorted, and the LIMIT.
  std::vector<Row> sort_keys;
  std::optional<uint64_t> limit;
};

// All rows or an error, never some of them. A statement that writes stages its changes in the
// context; who gives `writes` commits them. The scans' counters are in the context.
Result<Table> execute(const cypher::LogicalPlan& plan, ExecContext& context,
                      const WriteClauses* writes = nullptr);

// The columns of the statement's answer; none if it ends without a RETURN.
std::vector<std::string> output_columns(const cypher::plan::Node& root);

}  // namespace kelbrant::exec
