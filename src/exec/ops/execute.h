// Runs one statement to its end.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "cypher/plan.h"
#include "exec/ops/operator.h"

namespace kelbrant::exec {

// The answer to a statement.
struct Table {
  // None if the statement ends without a RETURN. If it reads, its rows then have all that it has
  // bound; if it writes, they are only counted.
  std::vector<std::string> columns;
  std::vector<Row> rows;
  uint64_t row_count = 0;
  uint64_t memory = 0;  // what the rows take
};

// All rows or an error, never some of them. A statement that writes leaves its changes in the
// context's overlay. The counters of the scans are in the context too.
Result<Table> execute(const cypher::LogicalPlan& plan, ExecContext& context,
                      const WriteClauses* writes = nullptr);

// The columns of the statement's answer; none if it ends without a RETURN.
std::vector<std::string> output_columns(const cypher::plan::Node& root);

// The same for a statement that reads, in a form that can be merged with the answers of other
// shards (fanout.h).
struct PartialTable {
  Table table;
  std::vector<Row> sort_keys;  // of each row, if the statement ends with an ORDER BY
  std::optional<uint64_t> limit;
  // If the statement begins with a full-text search: what that has found, and from which of it each
  // row comes.
  TextHits text_hits;
  std::vector<Uuid16> hits;
};

Result<PartialTable> execute_partial(const cypher::LogicalPlan& plan, ExecContext& context);

}  // namespace kelbrant::exec
