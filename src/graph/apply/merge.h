// The merge of entities that turned out to be one thing. The losers' edges, names and claims to a
// unique name pass to the winner. The losers stay, marked `superseded_by`, out of every text and
// vector index.

#pragma once

#include <set>
#include <string>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// The other names by which a node is found.
std::set<std::string> aliases_of(const pb::NodeRecord& node);

// All or nothing: an unsuitable winner or loser makes the batch invalid, and is logged. The merge
// is idempotent: losers that are superseded already are skipped.
Result<> merge_entities(ApplyContext& ctx, const pb::MergeEntities& effect);

}  // namespace kelbrant::graph
