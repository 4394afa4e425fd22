// Makes entities one that turned out to be the same. The state machine moves all that hangs on them
// (graph/apply/merge.h), but does not know what sentences mean. So facts are joined here that will
// then say the same of the same two.

#pragma once

#include <optional>
#include <set>
#include <string>

#include "exec/write/changes.h"

namespace kelbrant::exec {

// The edges of a node, unless they are too many to be moved beside other changes, or some belong to
// an installed pack, from which nothing can be taken.
Result<std::optional<std::set<Uuid16>>> movable_edges(const graph::ShardView& at,
                                                      const Uuid16& node);

// `edges` are those of the losers. All of the nodes belong to the group of the changes.
Result<> merge_entities(GraphChanges& changes, const Uuid16& winner, const std::set<Uuid16>& losers,
                        const std::set<Uuid16>& edges, std::string reason);

}  // namespace kelbrant::exec
