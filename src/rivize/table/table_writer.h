// Writes one new table into its family's own directory (see docs/table-format.md). A writer that is
// dropped before `finish` has succeeded deletes what it wrote. One thread at a time.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "rivize/common/readers.h"
#include "rivize/common/record.h"
#include "rivize/error.h"
#include "rivize/table/table.h"
#include "rivize/table/table_space.h"

namespace kelbrant::rivize {

class TableWriter {
 public:
  // The level picks the compression. The space outlives the writer.
  static Result<TableWriter> create(const TableSpace& space, uint64_t id, uint32_t level);

  TableWriter(TableWriter&&) noexcept;
  TableWriter& operator=(TableWriter&&) noexcept;
  ~TableWriter();

  // Records come in internal order. Of one that is no longer the newest of its key, `kept_for` is
  // the transaction that needs it. After a failure the writer can only be dropped.
  Result<> add(const RecordRef& record, uint64_t kept_for = Readers::kFuture);

  // Makes the files and their names durable. The arguments go into the table's record.
  Result<TableRef> finish(std::optional<uint64_t> created_ns,
                          std::optional<std::string> partition = {});

 private:
  class Impl;
  explicit TableWriter(std::unique_ptr<Impl> impl);

  std::unique_ptr<Impl> impl_;
};

}  // namespace kelbrant::rivize
