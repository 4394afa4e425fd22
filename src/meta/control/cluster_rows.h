// What the control loops read of the meta group's state.

#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "meta/rows.h"

namespace kelbrant::meta {

// Whether the initial placement of a new cluster is stored. Before that, a loop would take nodes
// for gone that are only not listed yet. Fails while a snapshot replaces the rows.
Result<bool> is_settled(Txn& txn, const Store& store);

inline bool contains(const std::vector<uint64_t>& nodes, uint64_t node) {
  return std::ranges::find(nodes, node) != nodes.end();
}

std::vector<pb::NodeInfo> up_nodes(std::vector<pb::NodeInfo> nodes);

// Owner shards with a Raft group. The new shard of a split has none until slots are routed to it.
Result<std::vector<pb::ShardInfo>> read_owner_shards(Txn& txn, const Store& store);

}  // namespace kelbrant::meta
