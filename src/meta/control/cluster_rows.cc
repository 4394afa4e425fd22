#include "meta/control/cluster_rows.h"

#include <algorithm>
#include <utility>

namespace kelbrant::meta {

Result<bool> is_settled(Txn& txn, const Store& store) {
  TRY(require_all_rows(txn, store));
  // The slot maps are what a new cluster stores last.
  return TRY(read_slot_map(txn, store, pb::SlotNamespace::kOwner)) &&
         TRY(read_slot_map(txn, store, pb::SlotNamespace::kContent));
}

std::vector<pb::NodeInfo> up_nodes(std::vector<pb::NodeInfo> nodes) {
  std::erase_if(nodes, [](const auto& node) { return node.status != pb::NodeStatus::kUp; });
  return nodes;
}

Result<std::vector<pb::ShardInfo>> read_owner_shards(Txn& txn, const Store& store) {
  const auto splits = TRY(read_splits(txn, store));
  const auto has_no_group = [&](const pb::ShardInfo& shard) {
    const auto split = std::ranges::find(splits, shard.shard_id, &pb::SplitRecord::shard_b);
    return split != splits.end() && split->state < pb::SplitState::kCleanup;
  };
  auto shards = TRY(read_shards(txn, store));
  std::erase_if(shards, [&](const pb::ShardInfo& shard) {
    return shard.kind != pb::ShardKind::kOwner || shard.shard_id == kMetaShard ||
           has_no_group(shard);
  });
  return shards;
}

}  // namespace kelbrant::meta
