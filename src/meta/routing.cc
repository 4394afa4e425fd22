#include "meta/routing.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/hash/cid.h"

namespace kelbrant::meta {
namespace {

void fill_up(std::optional<pb::SlotMap>& map) {
  if (!map) map.emplace();
  map->shards.resize(kSlotCount);
}

}  // namespace

Routing::Routing(pb::RoutingTable table) : table_(std::move(table)) {
  fill_up(table_.owner_slots);
  fill_up(table_.content_slots);
  owner_shards_ = table_.owner_slots->shards;
  std::ranges::sort(owner_shards_);
  const auto repeated = std::ranges::unique(owner_shards_);
  owner_shards_.erase(repeated.begin(), repeated.end());
  std::erase(owner_shards_, 0);  // slots without a shard
  owner_shards_.shrink_to_fit();
  for (const uint32_t slot : table_.frozen_slots) {
    if (slot < kSlotCount) frozen_.set(slot);
  }
}

uint32_t Routing::shard_of(std::string_view group_id) const {
  constexpr std::string_view kPack = "pack:";
  if (group_id.starts_with(kPack)) {
    // Its shard was chosen by the CID itself.
    if (const auto cid = Cid::from_text(group_id.substr(kPack.size()))) {
      return owner_shard(slot_of(cid->to_bytes()));
    }
  }
  // The name has only a part of the content id, but all documents are on one shard.
  if (group_id.starts_with("did:kelbrant:content:")) return content_shard(0);
  return owner_shard(slot_of(group_id));
}

std::string_view Routing::node_address(uint64_t node) const {
  const auto found = std::ranges::find(table_.nodes, node, &pb::NodeInfo::node_id);
  return found == table_.nodes.end() ? std::string_view() : found->addr;
}

Result<std::optional<pb::RoutingTable>> build_routing_table(Txn& txn, const Store& store) {
  const auto owners = TRY(read_slot_map(txn, store, pb::SlotNamespace::kOwner));
  const auto contents = TRY(read_slot_map(txn, store, pb::SlotNamespace::kContent));
  if (!owners || !contents) return std::nullopt;
  pb::RoutingTable table{.epoch = TRY(read_epoch(txn, store)),
                         .owner_slots = owners->to_proto(),
                         .content_slots = contents->to_proto()};
  table.shards = TRY(read_shards(txn, store));
  table.nodes = TRY(read_nodes(txn, store));
  for (const pb::SplitRecord& split : TRY(read_splits(txn, store))) {
    if (split.state == pb::SplitState::kCutover) {
      table.frozen_slots.insert(table.frozen_slots.end(), split.moving_slots.begin(),
                                split.moving_slots.end());
    }
    // No node hosts the new shard until slots are its own.
    if (split.state != pb::SplitState::kCleanup && split.state != pb::SplitState::kDone &&
        std::ranges::count(owners->shards, split.shard_b) == 0) {
      std::erase_if(table.shards,
                    [&](const auto& shard) { return shard.shard_id == split.shard_b; });
    }
  }
  return table;
}

}  // namespace kelbrant::meta
