// What a new cluster looks like, before its meta group has agreed on anything. All nodes derive it
// from the same flags, so they route alike until the first state is stored, and after.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "meta/meta_handle.h"
#include "meta/rows.h"
#include "wire/pb/meta.h"

namespace kelbrant::meta {

// Spreads the slots of groups over the owner shards, and puts all documents on the first of them.
// Every node is a member of every shard. The smallest id is noted as the leader of all.
pb::RoutingTable seed_multishard_routing_table(std::vector<pb::NodeInfo> nodes,
                                               std::span<const uint32_t> owner_shards);

// The commands that store such a table, as far as it is not stored: the nodes, the shards, and then
// the two slot maps. Slots are never assigned anew: that would route groups away from their data.
Result<std::vector<pb::MetaCommand>> initial_placement_commands(const Store& store,
                                                                const pb::RoutingTable& seed);

// The first leader of a shard: members take turns. Nothing for the meta group or without members.
std::optional<uint64_t> assigned_shard_leader(uint32_t shard, std::vector<uint64_t> members);

// These two fill a new cluster's state from the leader of its meta group. They return whether all
// is there; if not, they are to be called again in a while.
bool seed_placement(MetaHandle& group, const Store& store, const pb::RoutingTable& seed);
bool seed_desired_leaders(MetaHandle& group, const Store& store, const pb::RoutingTable& seed);

}  // namespace kelbrant::meta
