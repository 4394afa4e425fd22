// Wipes single rows, each with everything that is derived from it, so that a large wipe can be
// split into many small batches. exec/wipe.h wipes whole groups in this way.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

Result<> wipe_rows(ApplyContext& ctx, const pb::WipeRows& effect);

}  // namespace kelbrant::graph
