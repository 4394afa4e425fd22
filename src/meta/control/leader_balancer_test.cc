#include "meta/control/leader_balancer.h"

#include "base/testing/test.h"

namespace kelbrant::meta {
namespace {

constexpr LeaderHandoff kToNode3{.shard = 2, .target = 3};

class LeaderBalancerTest : public testing::Test {
 protected:
  // How many passes decide nothing before one does, and what that is.
  std::pair<int, LeaderDecision> decide() {
    for (int quiet = 0; quiet < 100; ++quiet) {
      const LeaderDecision decision = balancer.decide(view);
      if (decision != LeaderDecision()) return {quiet, decision};
    }
    return {100, {}};
  }

  // Shard 2 is not led by the node that should. Shard 4 has no group, and shard 1 a dead favourite.
  LeaderView view{.shards = {{1, 1}, {2, 1}, {3, 0}},
                  .desired = {{1, 2}, {2, 3}, {3, 0}, {4, 3}},
                  .up_nodes = {0, 1, 3},
                  .handoff = std::nullopt};
  LeaderBalancer balancer;
};

TEST_F(LeaderBalancerTest, HandsOverOneShardAfterTheOther) {
  EXPECT_EQ(decide(), std::pair(1, LeaderDecision(kToNode3)));
  view.up_nodes.insert(2);
  view.handoff = kToNode3;
  EXPECT_EQ(balancer.decide(view), LeaderDecision());
  view.shards[2] = 3;
  EXPECT_EQ(decide(), std::pair(0, LeaderDecision(ClearHandoff())));
  view.handoff.reset();
  // The cooldown keeps the other shards' counts of passes.
  EXPECT_EQ(decide(), std::pair(3, LeaderDecision(LeaderHandoff{.shard = 1, .target = 2})));
}

TEST_F(LeaderBalancerTest, GivesUpAndTriesAgain) {
  for (const bool is_stored : {false, true}) {
    balancer = LeaderBalancer();
    EXPECT_EQ(decide(), std::pair(1, LeaderDecision(kToNode3)));
    if (is_stored) view.handoff = kToNode3;
    EXPECT_EQ(decide(), std::pair(5, LeaderDecision(ClearHandoff())));
    view.handoff.reset();
    EXPECT_EQ(decide(), std::pair(3, LeaderDecision(kToNode3)));
  }
}

TEST_F(LeaderBalancerTest, AShardThatCannotBeHandedOverHoldsUpNoOther) {
  view.up_nodes.insert(2);
  for (const LeaderHandoff handoff :
       {LeaderHandoff{.shard = 1, .target = 2}, kToNode3, LeaderHandoff{.shard = 1, .target = 2}}) {
    EXPECT_EQ(decide().second, LeaderDecision(handoff));
    EXPECT_EQ(decide().second, LeaderDecision(ClearHandoff()));
  }
}

TEST_F(LeaderBalancerTest, LeavesACompletedHandoffOfItsOwn) {
  EXPECT_EQ(decide(), std::pair(1, LeaderDecision(kToNode3)));
  view.shards[2] = 3;
  EXPECT_EQ(decide(), std::pair(0, LeaderDecision(ClearHandoff())));
  EXPECT_EQ(decide(), std::pair(100, LeaderDecision()));
}

}  // namespace
}  // namespace kelbrant::meta
