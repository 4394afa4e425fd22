#include "raft/core/testing/scripted.h"

namespace kelbrant::raft::core {
namespace {

using enum MessageType;
using testing::ElementsAre;
using testing::IsEmpty;

Message snapshot_at(Index index, Term term, ConfState conf = {.voters = {2, 1}}) {
  return {.type = kSnapshot,
          .term = 3,
          .snapshot = std::make_shared<Snapshot>(Snapshot{{std::move(conf), index, term}})};
}

TEST(Snapshot, ALearnerAddedAfterCompactionCatchesUpIsPromotedAndWinsAnElection) {
  Group group(4, 3);
  for (int i = 0; i < 5; ++i) group.write(0);
  group[0].compact();
  ASSERT_THAT(must(group[0].disk().snapshot(1)).meta.conf.learners, IsEmpty());

  group.change(0, {{ChangeKind::kAddLearner, 3}});
  EXPECT_EQ(group[3].snapshots_installed(), 1);
  EXPECT_EQ(group[3].digest(), group[0].digest());
  group.change(0, {{ChangeKind::kAddVoter, 3}});

  group[0].kill();
  group.lose([](const Message& message) { return message.type == kPreVote && message.from != 3; });
  group.run(5 * kElectionTicks);
  ASSERT_EQ(group.leader(), 3);
  Index index = group.write(3);
  EXPECT_EQ(group.node(1).applied(), index);
}

TEST(Snapshot, ReplacesOnlyALogThatLacksItsLastEntry) {
  struct Case {
    Index index;
    Term term;
    std::vector<Term> log;
    Index acknowledged;
  };
  const Case cases[] = {
      {1, 1, {1, 1, 2, 2}, 2}, {2, 1, {1, 1, 2, 2}, 2}, {3, 2, {1, 1, 2, 2}, 3},
      {3, 3, {}, 3},           {9, 2, {}, 9},
  };
  for (const Case& c : cases) {
    Solo follower({1, 1, 2, 2}, 2);
    EXPECT_EQ(follower.answer(snapshot_at(c.index, c.term)).at(0).index, c.acknowledged);
    EXPECT_EQ(follower.node.committed(), c.acknowledged);
    EXPECT_EQ(follower.stored_terms(), c.log);
    if (c.log.empty()) {
      EXPECT_THAT(follower.node.conf_state().voters, ElementsAre(1, 2));
    }
  }
}

TEST(Snapshot, ItsConfigurationCountsOnlyOnceItIsWritten) {
  Solo follower({1, 1}, 2);
  follower.drain();
  ASSERT_OK(follower.step(snapshot_at(9, 2, {.voters = {0, 5}, .index = 8})));
  EXPECT_EQ(must(follower.node.apply_change(change_at(2, {{{ChangeKind::kRemove, 2}}}))).index, 2);
  follower.node.campaign();
  EXPECT_EQ(follower.node.role(), Role::kFollower);
  follower.drain();
  EXPECT_EQ(follower.node.conf_state().index, 8);
}

// A member that restarts with a stored change and replays up to it can take such a snapshot.
TEST(Snapshot, AConfigurationAheadOfTheLogMakesNoLeader) {
  Solo follower;
  follower.answer(snapshot_at(9, 2, {.voters = {0}, .index = 12, .term = 2}));
  follower.node.campaign();
  follower.drain();
  EXPECT_EQ(follower.node.role(), Role::kPreCandidate);
}

// Member 0 leads with entry 4, and has just sent member 1 a snapshot at index 3.
class SnapshotInFlight : public testing::Test {
 protected:
  SnapshotInFlight() {
    leader.drain();
    leader.node.advance_apply_to(3);
    leader.win();
    leader.storage.compact({{leader.node.conf_state(), 3, 1}});
    EXPECT_EQ(reject().at(0).type, kSnapshot);
  }

  std::vector<Message> reject() {
    return leader.answer({.type = kAppendReply, .index = 3, .reject = true});
  }
  bool heartbeat_brings_entries() {
    leader.drain();
    return !leader.answer({.type = kHeartbeatReply}).empty();
  }

  Solo leader{{1, 1, 1}, 3};
};

TEST_F(SnapshotInFlight, EndsWhenTheMemberReportsItsIndex) {
  EXPECT_THAT(reject(), IsEmpty());
  EXPECT_THAT(leader.answer({.type = kAppendReply, .index = 2, .log_term = 1}), IsEmpty());
  EXPECT_EQ(leader.answer({.type = kAppendReply, .index = 3, .log_term = 1}).at(0).entries.size(),
            1);
}

TEST_F(SnapshotInFlight, EndsWhenTheMemberIsUnreachable) {
  EXPECT_FALSE(heartbeat_brings_entries());
  leader.node.unreachable(1);
  EXPECT_THAT(leader.drain(), IsEmpty());
  EXPECT_TRUE(heartbeat_brings_entries());
  EXPECT_EQ(reject().at(0).type, kSnapshot);
}

TEST_F(SnapshotInFlight, EndsAfterAnElectionTimeout) {
  for (uint64_t tick = 0; tick < kElectionTicks; ++tick) {
    EXPECT_FALSE(heartbeat_brings_entries());
    leader.node.tick();
  }
  EXPECT_TRUE(heartbeat_brings_entries());
  EXPECT_EQ(reject().at(0).type, kSnapshot);
}

}  // namespace
}  // namespace kelbrant::raft::core
