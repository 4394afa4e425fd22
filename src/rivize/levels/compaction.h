// Keeps the levels of a family bounded. A levelled family merges overfull levels into the next,
// dropping the versions that no reader can see any more; a FIFO family drops its oldest tables.
// Below level 0 a merge takes only a few tables, so it needs little room beside what it replaces.
// Tables with many versions that were kept for readers are merged once these are gone.

#pragma once

#include <cstddef>

#include "rivize/config.h"
#include "rivize/error.h"
#include "rivize/levels/level_host.h"
#include "rivize/table/table_space.h"

namespace kelbrant::rivize {

// Whether `compact` may find something to do.
bool compaction_due(const ColumnFamilyConfig& config, const Levels& levels, const Readers& readers);

// Does the most urgent merge or drop that is due, and returns whether it did one: then there may be
// more. Between two calls other families can have their turn.
//
// A merge is split by key range over up to `threads` threads. One that fails deletes its outputs
// and changes nothing. Replaced tables are discarded.
Result<bool> compact(const TableSpace& space, LevelHost& host, size_t threads);

}  // namespace kelbrant::rivize
