#include "meta/initial_placement.h"

#include <algorithm>

#include "meta/testing/test_state.h"

namespace kelbrant::meta {
namespace {

TEST(InitialPlacement, IsStoredAsItWasSeeded) {
  struct {
    std::vector<uint32_t> shards;
    std::vector<uint32_t> sizes;
  } cases[] = {{{1}, {4096}}, {{1, 2}, {2048, 2048}}, {{1, 2, 3}, {1366, 1365, 1365}}};
  for (const auto& [shards, sizes] : cases) {
    std::vector<pb::NodeInfo> nodes;
    for (const uint64_t id : {3, 1, 2}) {
      nodes.push_back({.node_id = id, .addr = "http://n", .status = pb::NodeStatus::kUp});
    }
    pb::RoutingTable seed = seed_multishard_routing_table(nodes, shards);
    for (size_t i = 0; i < shards.size(); ++i) {
      EXPECT_EQ(seed.shards[i].slots, sizes[i]);
      EXPECT_EQ(seed.shards[i].members, (std::vector<uint64_t>{1, 2, 3}));
      EXPECT_EQ(seed.shards[i].leader_hint, 1);
    }

    TestState state;
    for (const pb::MetaCommand& command : initial_placement_commands(seed)) state.apply(command);
    pb::RoutingTable stored = state.routing->current()->table();
    stored.epoch = seed.epoch;
    std::ranges::sort(seed.nodes, {}, &pb::NodeInfo::node_id);
    EXPECT_EQ(stored, seed);
  }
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
