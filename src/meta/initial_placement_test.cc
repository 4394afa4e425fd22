#include "meta/initial_placement.h"

#include <algorithm>

#include "meta/testing/test_state.h"

namespace kelbrant::meta {
namespace {

std::vector<pb::NodeInfo> nodes(const std::vector<uint64_t>& ids) {
  std::vector<pb::NodeInfo> nodes;
  for (const uint64_t id : ids) {
    nodes.push_back({.node_id = id, .addr = "http://n", .status = pb::NodeStatus::kUp});
  }
  return nodes;
}

TEST(InitialPlacement, IsStoredAsItWasSeeded) {
  struct {
    std::vector<uint32_t> shards;
    std::vector<uint32_t> sizes;
  } cases[] = {{{1}, {4096}}, {{1, 2}, {2048, 2048}}, {{1, 2, 3}, {1366, 1365, 1365}}};
  for (const auto& [shards, sizes] : cases) {
    pb::RoutingTable seed = seed_multishard_routing_table(nodes({3, 1, 2}), shards);
    for (size_t i = 0; i < shards.size(); ++i) {
      EXPECT_EQ(seed.shards[i].slots, sizes[i]);
      EXPECT_EQ(seed.shards[i].members, (std::vector<uint64_t>{1, 2, 3}));
      EXPECT_EQ(seed.shards[i].leader_hint, 1);
    }

    TestState state;
    TestMetaHandle group(state);
    EXPECT_TRUE(seed_placement(group, *state.store, seed));
    pb::RoutingTable stored = state.routing->current()->table();
    stored.epoch = seed.epoch;
    std::ranges::sort(seed.nodes, {}, &pb::NodeInfo::node_id);
    EXPECT_EQ(stored, seed);
  }
}

TEST(InitialPlacement, NeverMovesASlotHoweverOftenItIsCutShort) {
  const auto seed = seed_multishard_routing_table(nodes({0}), std::vector<uint32_t>{1, 2, 3});
  const auto other =
      seed_multishard_routing_table(nodes({0, 1}), std::vector<uint32_t>{1, 2, 3, 4});
  for (int commands = 0; commands <= 6; ++commands) {
    TestState state;
    TestMetaHandle until_then(state, commands);
    EXPECT_EQ(seed_placement(until_then, *state.store, seed), commands == 6);
    const auto before = state.read(read_slot_map, pb::SlotNamespace::kOwner);
    EXPECT_EQ(before.has_value(), commands >= 5);
    TestMetaHandle again(state);
    EXPECT_TRUE(seed_placement(again, *state.store, before ? other : seed));
    EXPECT_EQ(state.routing->current()->table().owner_slots, seed.owner_slots) << commands;
    EXPECT_EQ(state.read(read_nodes).size(), 1);
  }
}

TEST(InitialPlacement, LeadersAreSeededUntilThereIsAny) {
  TestState state;
  const auto seed = seed_multishard_routing_table(nodes({7, 5}), std::vector<uint32_t>{1, 2, 3});
  TestMetaHandle follower(state, 0);
  EXPECT_FALSE(seed_desired_leaders(follower, *state.store, seed));
  TestMetaHandle leader(state);
  EXPECT_TRUE(seed_desired_leaders(leader, *state.store, seed));
  EXPECT_TRUE(seed_desired_leaders(follower, *state.store, seed));
  std::vector<uint64_t> leaders;
  for (const auto& desired : state.read(read_desired_leaders)) leaders.push_back(desired.node_id);
  EXPECT_EQ(leaders, (std::vector<uint64_t>{5, 7, 5}));
}

TEST(InitialPlacement, ShardsAreDealtToTheNodesInTurn) {
  for (const auto& [shard, leader] : {std::pair(1, 1), {2, 2}, {3, 3}, {4, 1}}) {
    EXPECT_EQ(assigned_shard_leader(shard, {3, 1, 2, 1}), leader);
  }
  EXPECT_EQ(assigned_shard_leader(0, {1}), std::nullopt);
  EXPECT_EQ(assigned_shard_leader(1, {}), std::nullopt);
}

}  // namespace
}  // namespace kelbrant::meta
