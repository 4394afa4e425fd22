#include "raft/core/testing/scripted.h"

namespace kelbrant::raft::core {
namespace {

using enum ChangeKind;
using testing::ElementsAre;

constexpr std::string_view kInFlight = "a configuration change is already in flight";

TEST(Membership, WhatAChangeMakesOfAConfiguration) {
  const ConfState plain{.voters = {0, 1}, .learners = {2}};
  const ConfState joint{.voters = {2}, .voters_outgoing = {0, 1}, .learners_next = {1}};
  struct Case {
    ConfState before;
    ConfChange change;
    ConfState after;
    std::string error = {};
  };
  const Case cases[] = {
      {plain, {{{kAddVoter, 2}}}, {.voters = {0, 1, 2}}},
      {plain, {{{kAddVoter, 0}}}, plain},
      {plain, {{{kAddLearner, 0}}}, {.voters = {1}, .learners = {0, 2}}},
      {plain, {{{kRemove, 2}}}, {.voters = {0, 1}}},
      {plain, {{{kRemove, 9}}}, plain},
      {plain, {{{kRemove, 0}, {kAddLearner, 1}, {kAddVoter, 2}}}, joint},
      {joint, {}, {.voters = {2}, .learners = {1}}},
      {plain, {{{kRemove, 0}, {kAddLearner, 1}}}, plain, "no voter would be left"},
      {plain, {}, plain, "there is no joint configuration to leave"},
      {joint, {{{kAddVoter, 3}}}, joint, "the configuration is still joint"},
      {plain, {{{ChangeKind{7}, 1}}}, plain, "unknown kind of change"},
      {plain, {.founding = joint}, plain, "only the first entry founds a group"},
  };
  for (Case c : cases) {
    Solo member({1, 1}, 2);
    member.storage.set_conf_state(c.before);
    member.restart();
    member.drain();
    auto applied = member.node.apply_change(change_at(2, c.change));
    if (c.error.empty()) {
      c.after.index = 2;
      c.after.term = 1;
    } else {
      EXPECT_EQ(error_text(applied), "invalid configuration change: " + c.error);
    }
    EXPECT_EQ(member.node.conf_state(), c.after) << c.error;
  }
}

TEST(Membership, AChangeAtOrBelowTheConfigurationsIndexChangesNothing) {
  Solo member({1, 1, 1});
  const ConfState stored{.voters = {0, 1}, .index = 3, .term = 1};
  member.storage.set_conf_state(stored);
  member.restart();
  EXPECT_EQ(member.node.committed(), 3);
  member.drain();
  for (Index index : {2, 3}) {
    EXPECT_EQ(must(member.node.apply_change(change_at(index, {{{kAddVoter, 5}}}))), stored);
  }
}

TEST(Membership, OneChangeAtATimeInForceWhenApplied) {
  Solo leader({1, 1});
  leader.win();
  auto propose = [&] { return leader.node.propose_change({{kAddLearner, 3}}); };
  leader.answer({.type = MessageType::kAppendReply, .index = 3, .log_term = 2});
  EXPECT_EQ(error_text(propose()), kInFlight) << "what it inherited is not yet applied";
  leader.node.advance_apply_to(2);
  EXPECT_EQ(must(propose()), 4);

  leader.answer({.type = MessageType::kAppendReply, .index = 4, .log_term = 2});
  EXPECT_EQ(error_text(propose()), kInFlight);
  EXPECT_THAT(leader.node.conf_state().learners, ElementsAre());
  EXPECT_THAT(must(leader.node.apply_change(leader.handed_out.at(3))).learners, ElementsAre(3));
  leader.node.advance_apply_to(4);
  EXPECT_OK(propose());
}

TEST(Membership, AChangeThatLeavesNoVoterIsRefused) {
  Group group(1);
  EXPECT_EQ(error_text(group.node(0).propose_change({{kRemove, 0}})),
            "invalid configuration change: no voter would be left");
  EXPECT_EQ(group.node(0).last_index(), 1);
}

// One node becomes two or two become one, and the first loses its last writes. The second may not
// have heard of the change.
TEST(Membership, AChangeAtTheDamagedEndOfALogLeavesOneLeaderAndLosesNothing) {
  const std::pair<size_t, Change> cases[] = {{1, {kAddVoter, 1}}, {2, {kRemove, 1}}};
  for (const auto& [founders, change] : cases) {
    for (size_t damage = 0; damage < 4 * 8; ++damage) {
      Group group(2, founders);
      group.write(0);
      if (damage & 1) group.lose([](const Message& message) { return message.to == 1; });
      (void)group.change(0, {change});
      (void)group.propose(0);
      group.settle();
      group.heal();
      if (!group[0].lose_writes(1 + damage / 4, /*with_state=*/damage & 2)) continue;
      group.forgive_losses();
      group.run(20 * kElectionTicks);
      const auto leader = group.leader();
      ASSERT_NE(leader, std::nullopt) << founders << " " << damage;
      const Index written = group.write(*leader);
      EXPECT_EQ(group.node(*leader).applied(), written) << founders << " " << damage;
      for (const NodeId voter : group.node(*leader).conf_state().voters) {
        EXPECT_EQ(group[voter].digest(), group[*leader].digest());
      }
    }
  }
}

// The image that heals it is from before the change, when it was alone.
TEST(Membership, AVoterThatLostItsStateDoesNotGoOnAloneWhileItIsHealed) {
  Group group(2, 1);
  const Index image = group.write(0);
  group[0].compact();
  group.change(0, {{kAddVoter, 1}});
  const Index written = group.write(0);
  ASSERT_EQ(group.node(1).applied(), written);

  ASSERT_TRUE(group[0].lose_machine());
  group.lose([=](const Message& m) { return !m.entries.empty() && m.index == image; });
  group.run(20 * kElectionTicks);
  ASSERT_EQ(group.node(0).last_index(), image);
  group[1].kill();
  group.run(20 * kElectionTicks);
  EXPECT_EQ(group.leader(), std::nullopt);

  group[1].restart();
  group.heal();
  group.run(20 * kElectionTicks);
  EXPECT_EQ(group[0].digest(), group[1].digest());
  EXPECT_GT(group.node(0).last_index(), written);
}

// Member 0 goes on alone, then with member 2, and loses its state. Member 1 has not heard of it.
TEST(Membership, ARemovedVoterWinsNoVoteByALogFromBeforeTheNextChange) {
  Group group(3, 2);
  const Index removal = group.write(0) + 1;
  group.lose([=](const Message& m) { return m.to == 1 && m.commit >= removal; });
  group.change(0, {{kRemove, 1}});
  group.change(0, {{kAddVoter, 2}});
  const Index written = group.write(0);
  group[0].compact();

  ASSERT_TRUE(group[0].lose_machine());
  group.isolate(2);
  group.run(20 * kElectionTicks);
  EXPECT_EQ(group.leader(), std::nullopt);
  group.heal();
  group.run(20 * kElectionTicks);
  EXPECT_GT(group.node(0).applied(), written);
}

TEST(Membership, AMemberMayBeSwitchedOffAsSoonAsItIsRemoved) {
  Group group(3);
  group.isolate(2);
  const Index written = group.write(0);
  const Index removal = group.change(0, {{kRemove, 1}});
  EXPECT_EQ(group.node(0).committed(), written);
  group.heal();
  group.run(kElectionTicks);
  ASSERT_EQ(group.node(0).committed(), removal);

  group[1].kill();
  ASSERT_TRUE(group[0].lose_disk());
  group.run(20 * kElectionTicks);
  ASSERT_NE(group.leader(), std::nullopt);
  EXPECT_GT(group.node(0).applied(), removal);
}

TEST(Membership, AJointConfigurationNeedsBothMajoritiesAndIsLeftByItself) {
  for (NodeId absent : {1, 2}) {
    Group group(3, 2);
    Index enter = group.node(0).last_index() + 1;
    group.lose([&](const Message& m) { return m.to == absent && m.commit >= enter; });
    group.change(0, {{kRemove, 1}, {kAddVoter, 2}});
    EXPECT_TRUE(group.node(0).conf_state().joint());
    EXPECT_EQ(group.node(0).committed(), enter);
    group.heal();
    group.run(kHeartbeatTicks);
    EXPECT_EQ(group.node(2).conf_state(),
              (ConfState{.voters = {0, 2}, .index = enter + 1, .term = 1}));
  }
}

TEST(Membership, ASmallerQuorumCommitsAtOnceWhatItCovers) {
  Group group(2);
  Index change = must(group.node(0).propose_change({{kRemove, 1}}));
  group[0].drive();
  while (group[0].in_pass()) group[0].drive();
  group.lose([=](const Message& message) { return message.index > change; });
  Index behind = group.write(0);
  EXPECT_EQ(group.node(0).committed(), behind);
}

TEST(Membership, ALeaderThatIsNoLongerAVoterStepsDown) {
  for (ChangeKind kind : {kRemove, kAddLearner}) {
    Group group(3);
    group.change(0, {{kind, 0}});
    EXPECT_EQ(group.leader(), std::nullopt);
    group.run(5 * kElectionTicks);
    EXPECT_NE(group.leader().value_or(0), 0);
  }
}

// Member 1 asks for the vote of member 0, whose log is longer and who will never campaign again.
TEST(Membership, TheLastVoterLearnsFromARefusedVoteThatItIsAlone) {
  Group group(2);
  Index change = must(group.node(0).propose_change({{kRemove, 0}}));
  group[0].drive();
  while (group[0].in_pass()) group[0].drive();
  group.lose([=](const Message& m) { return m.to == 1 && m.index >= change; });
  group.write(0);
  ASSERT_LT(group.node(1).committed(), change);
  group.heal();
  group.run(5 * kElectionTicks);
  EXPECT_EQ(group.leader(), 1);
}

}  // namespace
}  // namespace kelbrant::raft::core
