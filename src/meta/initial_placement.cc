#include "meta/initial_placement.h"

#include <algorithm>
#include <utility>

#include "meta/rows.h"
#include "meta/slot_map.h"

namespace kelbrant::meta {
namespace {

pb::MetaCommand assign(pb::SlotNamespace which, const std::optional<pb::SlotMap>& map) {
  pb::AssignSlots command{.namespace_ = which};
  for (uint32_t slot = 0; slot < kSlotCount; ++slot) {
    command.assignments.push_back({.slot = slot, .shard = map->shards[slot]});
  }
  return pb::MetaCommand::assign_slots(std::move(command));
}

}  // namespace

pb::RoutingTable seed_multishard_routing_table(std::vector<pb::NodeInfo> nodes,
                                               std::span<const uint32_t> owner_shards) {
  SlotMap owners;
  for (const auto& [slot, shard] : distribute_slots(owner_shards)) owners.shards[slot] = shard;

  std::vector<uint64_t> members;
  for (const pb::NodeInfo& node : nodes) members.push_back(node.node_id);
  std::ranges::sort(members);
  pb::RoutingTable table{
      .epoch = 1,
      .owner_slots = owners.to_proto(),
      .content_slots = SlotMap::all_to(owner_shards.empty() ? 1 : owner_shards.front()).to_proto(),
      .nodes = std::move(nodes)};
  for (const uint32_t shard : owner_shards) {
    table.shards.push_back(
        {.shard_id = shard,
         .kind = pb::ShardKind::kOwner,
         .slots = static_cast<uint32_t>(std::ranges::count(owners.shards, shard)),
         .members = members,
         .leader_hint = members.empty() ? 0 : members.front(),
         .epoch = 1});
  }
  return table;
}

std::vector<pb::MetaCommand> initial_placement_commands(const pb::RoutingTable& seed) {
  std::vector<pb::MetaCommand> commands;
  for (const auto& node : seed.nodes) commands.push_back(pb::MetaCommand::register_node({node}));
  for (const auto& shard : seed.shards) commands.push_back(pb::MetaCommand::upsert_shard({shard}));
  commands.push_back(assign(pb::SlotNamespace::kOwner, seed.owner_slots));
  commands.push_back(assign(pb::SlotNamespace::kContent, seed.content_slots));
  return commands;
}

std::optional<uint64_t> assigned_shard_leader(uint32_t shard, std::vector<uint64_t> members) {
  if (shard == kMetaShard || members.empty()) return std::nullopt;
  std::ranges::sort(members);
  const auto repeated = std::ranges::unique(members);
  members.erase(repeated.begin(), repeated.end());
  return members[(shard - 1) % members.size()];
}

}  // namespace kelbrant::meta
