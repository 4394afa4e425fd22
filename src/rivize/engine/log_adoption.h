// Opens the logs of a database that was last written in the other layout, or by an older version.
// Their frames may be in any order, with numbers left out; and what has been flushed may still be
// there, even what was overwritten since. So the records are read as a whole and sorted before they
// enter the memtables.
//
// The caller flushes them at once, before anything is merged. From then on, the logs are as every
// other open finds them.

#pragma once

#include <cstdint>
#include <span>

#include "rivize/engine/column_family.h"
#include "rivize/engine/db_inner.h"
#include "rivize/error.h"

namespace kelbrant::rivize {

struct AdoptedLogs {
  uint64_t last_seq = 0;
  bool is_cut_off = false;  // something that is no frame follows the last one of a file
};

// Unless the database is read-only, its buffers can then take commits.
Result<AdoptedLogs> adopt_logs(DbInner& db, std::span<ColumnFamily* const> families);

}  // namespace kelbrant::rivize
