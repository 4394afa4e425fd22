#include "meta/initial_placement.h"

#include <algorithm>
#include <utility>

#include "meta/rows.h"
#include "meta/slot_map.h"

namespace kelbrant::meta {
namespace {

template <typename Row, typename Id>
bool has_row(const std::vector<Row>& rows, Id id, Id Row::* key) {
  return std::ranges::find(rows, id, key) != rows.end();
}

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

Result<std::vector<pb::MetaCommand>> initial_placement_commands(const Store& store,
                                                                const pb::RoutingTable& seed) {
  std::vector<pb::MetaCommand> commands;
  Txn txn = store.begin();
  if (!TRY(read_slot_map(txn, store, pb::SlotNamespace::kOwner))) {
    const auto nodes = TRY(read_nodes(txn, store));
    for (const pb::NodeInfo& node : seed.nodes) {
      if (has_row(nodes, node.node_id, &pb::NodeInfo::node_id)) continue;
      commands.push_back(pb::MetaCommand::register_node({node}));
    }
    const auto shards = TRY(read_shards(txn, store));
    for (const pb::ShardInfo& shard : seed.shards) {
      if (has_row(shards, shard.shard_id, &pb::ShardInfo::shard_id)) continue;
      commands.push_back(pb::MetaCommand::upsert_shard({shard}));
    }
    commands.push_back(assign(pb::SlotNamespace::kOwner, seed.owner_slots));
  }
  if (!TRY(read_slot_map(txn, store, pb::SlotNamespace::kContent))) {
    commands.push_back(assign(pb::SlotNamespace::kContent, seed.content_slots));
  }
  return commands;
}

std::optional<uint64_t> assigned_shard_leader(uint32_t shard, std::vector<uint64_t> members) {
  if (shard == kMetaShard || members.empty()) return std::nullopt;
  std::ranges::sort(members);
  const auto repeated = std::ranges::unique(members);
  members.erase(repeated.begin(), repeated.end());
  return members[(shard - 1) % members.size()];
}

bool seed_placement(MetaHandle& group, const Store& store, const pb::RoutingTable& seed) {
  // Check leadership first: only a leader's store is sure to hold what an earlier one has seeded.
  const bool leads = group.is_meta_leader();
  const auto commands = initial_placement_commands(store, seed);
  if (!commands) return false;
  return std::ranges::all_of(*commands, [&](const pb::MetaCommand& command) {
    return leads && group.is_meta_leader() && group.propose(command);
  });
}

bool seed_desired_leaders(MetaHandle& group, const Store& store, const pb::RoutingTable& seed) {
  const bool leads = group.is_meta_leader();
  Txn txn = store.begin();
  const auto stored = read_desired_leaders(txn, store);
  if (!stored) return false;
  if (!stored->empty()) return true;
  return std::ranges::all_of(seed.shards, [&](const pb::ShardInfo& shard) {
    const auto leader = assigned_shard_leader(shard.shard_id, shard.members);
    return leader && leads && group.is_meta_leader() &&
           group.propose(pb::MetaCommand::set_desired_leader(
               {pb::DesiredLeader{.shard_id = shard.shard_id, .node_id = *leader}}));
  });
}

}  // namespace kelbrant::meta
