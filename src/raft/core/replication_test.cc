#include "raft/core/testing/scripted.h"

namespace kelbrant::raft::core {
namespace {

using enum MessageType;
using testing::ElementsAre;
using testing::IsEmpty;

// How many entries each append to this member carries.
std::vector<size_t> appends_to(NodeId member, const std::vector<Message>& messages) {
  std::vector<size_t> sizes;
  for (const Message& message : messages) {
    if (message.type == kAppend && message.to == member) sizes.push_back(message.entries.size());
  }
  return sizes;
}

TEST(Replication, AFollowerKeepsWhatAgreesAndReplacesWhatDoesNot) {
  struct Case {
    const char* name;
    Index index;
    Term log_term;
    std::vector<Entry> entries;
    std::vector<Term> log;
    Index commit;
  };
  const Case cases[] = {
      {"extends", 4, 2, entries_from(5, {3}), {1, 1, 2, 2, 3}, 5},
      {"an old message cuts nothing", 1, 1, entries_from(2, {1, 2}), {1, 1, 2, 2}, 3},
      {"a conflict cuts the rest", 1, 1, entries_from(2, {1, 3}), {1, 1, 3}, 3},
      {"commits only what is known to agree", 2, 1, {}, {1, 1, 2, 2}, 2},
      {"a gap", 5, 3, entries_from(6, {3}), {1, 1, 2, 2}, 1},
      {"another term before it", 4, 3, entries_from(5, {3}), {1, 1, 2, 2}, 1},
  };
  for (const Case& c : cases) {
    Solo follower({1, 1, 2, 2}, 1);
    follower.answer({.type = kAppend,
                     .term = 3,
                     .index = c.index,
                     .log_term = c.log_term,
                     .commit = 9,
                     .entries = c.entries});
    EXPECT_EQ(follower.stored_terms(), c.log) << c.name;
    EXPECT_EQ(follower.node.committed(), c.commit) << c.name;
  }
}

TEST(Replication, ARejectionSkipsWholeTermsOnBothSides) {
  Solo follower({1, 2, 4, 4, 4});
  Message reply = follower.answer({.type = kAppend, .term = 6, .index = 5, .log_term = 3}).at(0);
  EXPECT_EQ(std::pair(reply.hint, reply.log_term), std::pair(Index{2}, Term{2}));

  Solo leader({1, 3, 3, 3, 3});
  leader.win();
  auto sent =
      leader.answer({.type = kAppendReply, .index = 5, .log_term = 2, .hint = 4, .reject = true});
  EXPECT_EQ(sent.at(0).index, 1);
}

TEST(Replication, ALeaderCountsCopiesOnlyOfItsOwnTermsEntries) {
  Solo leader({1, 1});
  leader.win();
  leader.answer({.type = kAppendReply, .index = 2, .log_term = 1});
  EXPECT_EQ(leader.node.committed(), 0);
  leader.answer({.type = kAppendReply, .index = 3, .log_term = 2});
  ASSERT_EQ(leader.handed_out.size(), 3);
  EXPECT_FALSE(leader.handed_out[2].is_change());
  EXPECT_EQ(leader.handed_out[2].command(), "");
}

TEST(Replication, ALeaderHandsOverOnlyToAMemberThatHasAppliedNearlyAll) {
  Solo leader({1});
  leader.win();
  for (int i = 0; i < 5000; ++i) ASSERT_OK(leader.node.propose("a"));
  leader.answer({.type = kHeartbeatReply});  // runs a pass
  const Index last = leader.node.last_index();
  leader.answer({.type = kAppendReply, .index = last, .log_term = 2});
  ASSERT_EQ(leader.node.committed(), last);
  leader.node.transfer(1);
  EXPECT_OK(leader.node.propose("a"));
  leader.answer({.type = kAppendReply, .index = last + 1, .log_term = 2});
  leader.answer({.type = kHeartbeatReply, .commit = last - 1000});
  leader.node.transfer(1);
  EXPECT_EQ(error_text(leader.node.propose("b")), "leadership is being transferred");
}

TEST(Replication, AppendsAreBatchedAndPipelinedWithinTheirLimits) {
  Config by_count = kQuickConfig;
  by_count.max_append_bytes = 3 * (100 + Entry::kOverhead);
  Config by_bytes = by_count;
  by_count.max_inflight_appends = 2;
  by_bytes.max_inflight_bytes = by_bytes.max_append_bytes + 1;
  for (const Config& config : {by_count, by_bytes}) {
    Solo leader({1}, 0, config);
    leader.win();
    leader.answer({.type = kAppendReply, .index = 2, .log_term = 2});
    for (int i = 0; i < 8; ++i) ASSERT_OK(leader.node.propose(Bytes(100, 'x')));
    ASSERT_OK(leader.node.propose(Bytes(1000, 'x')));

    auto sent = leader.drain();
    EXPECT_THAT(appends_to(1, sent), ElementsAre(3, 3));
    EXPECT_THAT(appends_to(2, sent), IsEmpty()) << "its first probe is still unanswered";
    EXPECT_THAT(appends_to(1, leader.answer({.type = kHeartbeatReply})), ElementsAre(0));
    sent = leader.answer({.type = kAppendReply, .index = 8, .log_term = 2});
    EXPECT_THAT(appends_to(1, sent), ElementsAre(2, 1));
  }
}

TEST(Replication, AnUnreachableMemberGetsOneProbeInPlaceOfAStream) {
  Solo leader;
  leader.win();
  leader.answer({.type = kAppendReply, .index = 2, .log_term = 2});
  leader.node.unreachable(1);
  leader.drain();
  ASSERT_OK(leader.node.propose("x"));
  EXPECT_THAT(appends_to(1, leader.drain()), IsEmpty());
  EXPECT_THAT(appends_to(1, leader.answer({.type = kHeartbeatReply})), ElementsAre(1));
}

TEST(Replication, FollowersLearnOfACommitWithoutWaitingForAHeartbeat) {
  Group group(3);
  Index index = group.write(0);
  EXPECT_EQ(group.node(2).applied(), index);
}

TEST(Replication, HeartbeatsRepairLostMessages) {
  for (MessageType lost : {kAppend, kAppendReply}) {
    Group group(3);
    group.lose([=](const Message& message) { return message.type == lost; });
    Index index = group.write(0);
    group.heal();
    group.run(kHeartbeatTicks);
    EXPECT_EQ(group.node(2).applied(), index);
  }
}

TEST(Replication, AMemberThatLostTheEndOfItsLogIsServedAgain) {
  Group group(3);
  for (int i = 0; i < 5; ++i) group.write(0);
  group[2].kill();
  group[2].lose_log_after(2);
  group[2].restart();
  group.run(kHeartbeatTicks);
  EXPECT_EQ(group.node(2).applied(), 6);
}

TEST(Replication, AHeartbeatCommitsNothingWhereALostWriteUncoveredOldEntries) {
  Solo follower({1, 1, 1}, 1);
  auto sent =
      follower.answer({.type = kHeartbeat, .term = 2, .index = 3, .log_term = 2, .commit = 3});
  EXPECT_TRUE(sent.at(0).reject);
  EXPECT_EQ(follower.node.committed(), 1);
}

TEST(Read, WaitsForACommitInTheTermAndForALaterHeartbeat) {
  Solo leader({1, 1}, 1);
  leader.win();
  leader.node.read_index({1});
  uint64_t round = leader.drain().at(0).round;
  leader.answer({.type = kHeartbeatReply, .round = round});
  EXPECT_THAT(leader.read_states, IsEmpty());
  leader.answer({.type = kAppendReply, .index = 3, .log_term = 2});
  ASSERT_EQ(leader.read_states.size(), 1);
  EXPECT_EQ(leader.read_states[0].index, 3);

  leader.node.read_index({2});
  leader.node.read_index({3});
  EXPECT_EQ(leader.drain().size(), 2) << "one heartbeat a peer serves both";
  leader.answer({.type = kHeartbeatReply, .from = 2, .round = round});
  EXPECT_EQ(leader.read_states.size(), 1);
  leader.answer({.type = kHeartbeatReply, .from = 2, .round = round + 1});
  EXPECT_EQ(leader.read_states.size(), 3);
}

TEST(Read, LearnersAreServedButConfirmNothing) {
  Group group(3, 2);
  group.change(0, {{ChangeKind::kAddLearner, 2}});
  group.isolate(1);
  group[2].read(group.fresh_context());
  group.settle();
  EXPECT_EQ(group[2].reads_served(), 0);
  group.heal();
  group.run(kHeartbeatTicks);
  EXPECT_EQ(group[2].reads_served(), 1);
}

}  // namespace
}  // namespace kelbrant::raft::core
