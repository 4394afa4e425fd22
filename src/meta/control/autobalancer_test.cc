#include "meta/control/autobalancer.h"

#include <fmt/format.h>

#include "base/testing/test.h"
#include "meta/control/control_loop.h"
#include "meta/testing/test_state.h"

namespace kelbrant::meta {
namespace {

// Shard 1 owns the first slots, and shard 2 the rest.
ClusterLoadView cluster(double load_1, double load_2, uint32_t slots_of_1 = 2000) {
  ClusterLoadView view{
      .loads = {{.shard_id = 1, .read_qps = load_1}, {.shard_id = 2, .write_qps = load_2}},
      .owner_slots = SlotMap::all_to(2),
      .shards = {{.shard_id = 1, .members = {7, 8}}, {.shard_id = 2}, {.shard_id = 5}}};
  std::fill_n(view.owner_slots.shards.begin(), slots_of_1, 1);
  return view;
}

std::string describe(const std::optional<pb::MetaCommand>& decision) {
  if (!decision) return "nothing";
  if (const auto* split = decision->cmd.split_shard()) {
    return fmt::format("split {} from {} slots of {}, up to {}", split->shard_b,
                       split->moving_slots.size(), split->shard_a, split->moving_slots.back());
  }
  const auto& moves = decision->cmd.assign_slots()->assignments;
  return fmt::format("move {} slots to {}, up to {}", moves.size(), moves.front().shard,
                     moves.back().slot);
}

TEST(BalancerTest, MovesSlotsFromABusyToAnIdleShard) {
  const struct {
    ClusterLoadView view;
    std::string_view decision;
  } cases[] = {
      {cluster(400, 100), "move 512 slots to 2, up to 1999"},
      {cluster(399, 100), "nothing"},
      {cluster(100, 400, 3496), "move 300 slots to 1, up to 4095"},
      {cluster(60, 0), "move 512 slots to 2, up to 1999"},
      {cluster(40, 0), "nothing"},
      {cluster(1000, 10), "move 512 slots to 2, up to 1999"},
      {cluster(1200, 10), "nothing"},
      {cluster(400, 100, 1), "nothing"},
      {cluster(100, 100), "nothing"},
  };
  for (const auto& [view, decision] : cases) {
    EXPECT_EQ(describe(Balancer().decide(view)), decision);
  }
}

TEST(BalancerTest, SplitsAShardThatStaysHotThenPauses) {
  Balancer balancer;
  const auto decide = [&](const ClusterLoadView& view) { return describe(balancer.decide(view)); };
  EXPECT_EQ(decide(cluster(1000.5, 900)), "nothing");
  EXPECT_EQ(decide(cluster(1000.5, 900)), "nothing");
  EXPECT_EQ(decide(cluster(1000, 900)), "nothing");  // not hot any more
  ClusterLoadView splitting = cluster(1000.5, 2000, 4095);
  splitting.is_splitting = true;
  for (int pass = 0; pass < 4; ++pass) EXPECT_EQ(decide(splitting), "nothing");
  // Shard 2 is hotter, but has only one slot.
  EXPECT_EQ(decide(cluster(1000.5, 2000, 4095)), "split 6 from 512 slots of 1, up to 4094");
  for (int pass = 0; pass < 6; ++pass) EXPECT_EQ(decide(cluster(400, 100)), "nothing");
  EXPECT_EQ(decide(cluster(400, 100)), "move 512 slots to 2, up to 1999");
}

TEST(AutobalancerTest, MovesNoSlotAwayFromItsData) {
  TestState state;
  state.apply(pb::MetaCommand::assign_slots(
      {.namespace_ = pb::SlotNamespace::kOwner, .assignments = {{1, 1}, {2, 1}, {3, 1}, {4, 2}}}));
  for (const auto& [shard, load] : {std::pair(1u, 200.0), {2u, 0.0}}) {
    state.apply(pb::MetaCommand::report_shard_load(
        {.load = pb::ShardLoad{.shard_id = shard, .read_qps = load}}));
  }
  const auto rows = state.rows();
  testing::internal::CaptureStderr();
  decide_while_leading<Balancer>(std::make_shared<TestMetaHandle>(state), state.store.shared())();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "kelbrant autobalancer: not moving 1 slot(s) from shard 1 to shard 2: their data would "
            "stay behind\n");
  EXPECT_EQ(state.rows(), rows);
}

}  // namespace
}  // namespace kelbrant::meta
