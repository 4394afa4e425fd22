// Moves the partitions of a family's bottom level to other tiers as they age, and clears away the
// table files that a crash left behind. The MANIFEST is the commit point of a move: before it the
// copies are orphans, after it the originals are.

#pragma once

#include <cstdint>

#include "rivize/error.h"
#include "rivize/levels/level_host.h"
#include "rivize/table/manifest.h"
#include "rivize/table/table_space.h"

namespace kelbrant::rivize {

// Moves every partition that the family's tier rules call for, and returns how many.
Result<uint64_t> move_parts(const TableSpace& space, LevelHost& host);

// For a writable open, before any table is written. Makes the MANIFEST that was loaded durable,
// then deletes from the families' own directories the table files that it does not list, and from
// all tiers the stray copies of those that it lists.
Result<> sweep_orphans(const TableStore& store, const Manifest& manifest);

}  // namespace kelbrant::rivize
