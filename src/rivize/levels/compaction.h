// Keeps the levels of a family bounded. A levelled family merges each overfull level into the next,
// dropping the versions that no reader can see any more; a FIFO family drops its oldest tables.

#pragma once

#include <cstddef>

#include "rivize/config.h"
#include "rivize/error.h"
#include "rivize/levels/level_host.h"
#include "rivize/table/table_space.h"

namespace kelbrant::rivize {

// Whether `compact` may find something to do.
bool compaction_due(const ColumnFamilyConfig& config, const Levels& levels);

// Does all that is due, splitting a large merge by key range over up to `threads` threads. A merge
// that fails deletes its outputs and changes nothing. Replaced tables are discarded.
//
// Returns early once flushes have made level 0 due anew. They ask for another call anyway, and
// under a steady load no other family would ever get its turn.
Result<> compact(const TableSpace& space, LevelHost& host, size_t threads);

}  // namespace kelbrant::rivize
