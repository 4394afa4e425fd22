// Rewrites sorted runs as new tables of one level, without the versions that no reader can see.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "rivize/common/readers.h"
#include "rivize/error.h"
#include "rivize/levels/level_host.h"
#include "rivize/levels/levels.h"
#include "rivize/table/table_space.h"

namespace kelbrant::rivize {

struct MergePlan {
  std::vector<Run> inputs;  // the newest first
  uint32_t target_level = 1;
  // No level lies below the outputs. So tombstones and expired values can be dropped, and the
  // outputs are cut by partition.
  bool bottom = false;
  Readers readers{0};
  int64_t now_ns = 0;
};

// The new tables, durable but not yet in the MANIFEST; none if the host stopped the merge. Then,
// and after a failure, its files are deleted.
Result<std::optional<std::vector<TableRef>>> merge(const TableSpace& space, const MergePlan& plan,
                                                   LevelHost& host, size_t threads);

}  // namespace kelbrant::rivize
