// What a script answers.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "exec/context.h"
#include "exec/row.h"

namespace kelbrant::exec {

// What one statement of a writing script did.
struct StatementSummary {
  std::vector<std::string> created_uuids;
  uint64_t rows_affected = 0;
  bool matched_not_created = false;  // a MERGE found its element

  bool operator==(const StatementSummary&) const = default;
};

struct WriteSummaryInfo {
  std::vector<StatementSummary> statements;
  uint64_t applied_index = 0;  // of the last batch, or the store's if there was none
  uint32_t batches_applied = 0;

  bool operator==(const WriteSummaryInfo&) const = default;
};

// Columns and rows are those of the last statement; there are none if it ends without a RETURN.
struct ExecOutcome {
  std::vector<std::string> columns;
  std::vector<Row> rows;  // one value for each column

  std::optional<WriteSummaryInfo> summary;  // of a script that writes
  ScanStats read_stats;                     // of the last statement of one that does not

  // For a repeated request (request.h), the stored answer to the first one; empty if that was too
  // long to store. Nothing else is set then.
  std::optional<Bytes> first_answer;

  QueryMemory memory;  // keeps the memory of the rows counted as long as they live
};

}  // namespace kelbrant::exec
