// The end of the removal of an installed pack: whatever its inventory still lists goes, and then
// nothing of the pack may be left.

#pragma once

#include "graph/apply/context.h"

namespace kelbrant::graph {

// The batch has been validated (batches.h).
Result<> finish_pack_cleanup(ApplyContext& ctx, const pb::WipeData& effect);

}  // namespace kelbrant::graph
