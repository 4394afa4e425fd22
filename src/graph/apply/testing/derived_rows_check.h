// Checks the derived rows of a shard against its records.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "graph/types.h"

namespace kelbrant::graph {

// Computes them anew from the stored nodes, edges and checkpoints, and names each row that is
// missing, left over or different. Elements that a wipe has taken out of the full-text index may be
// absent from it.
std::vector<std::string> wrong_derived_rows(const Store& store, uint32_t shard);

}  // namespace kelbrant::graph
