#include "raft/core/testing/scripted.h"

namespace kelbrant::raft::core {
namespace {

using enum MessageType;
using testing::ElementsAre;
using testing::IsEmpty;

// Entry 2, which makes this node a voter.
Entry addition_of(NodeId node) { return change_at(2, {{{ChangeKind::kAddVoter, node}}}); }

TEST(Election, PreVoteRaisesNoTerm) {
  Group group(3);
  group.isolate(2);
  group.run(10 * kElectionTicks);
  EXPECT_EQ(group.node(2).role(), Role::kPreCandidate);
  group.heal();
  group.run(kElectionTicks);
  EXPECT_EQ(group.node(2).leader_id(), 0);
  EXPECT_EQ(group.node(2).term(), 1);

  Solo voter;
  EXPECT_FALSE(voter.answer({.type = kPreVote, .term = 9, .index = 1, .log_term = 1}).at(0).reject);
  EXPECT_EQ(voter.node.term(), 1);
  EXPECT_EQ(voter.node.vote(), std::nullopt);
}

TEST(Election, AVoteGoesToALogThatIsAtLeastAsNew) {
  struct Case {
    Index index;
    Term log_term;
    bool granted;
  };
  for (MessageType type : {kPreVote, kVote}) {
    for (Case c : {Case{3, 2, true}, {4, 2, true}, {1, 3, true}, {2, 2, false}, {9, 1, false}}) {
      Solo voter({1, 2, 2});
      auto sent = voter.answer({.type = type, .term = 4, .index = c.index, .log_term = c.log_term});
      EXPECT_EQ(!sent.at(0).reject, c.granted) << c.index << " of term " << c.log_term;
    }
  }
}

TEST(Election, OneVoteATermEvenForNodeZeroAndAcrossARestart) {
  Solo voter({1}, 0, {.id = 2, .lease_ticks = 0});
  auto grants = [&](NodeId candidate) {
    EXPECT_OK(voter.node.step(
        {.type = kVote, .from = candidate, .to = 2, .term = 2, .index = 1, .log_term = 1}));
    return !voter.drain().at(0).reject;
  };
  // The term comes first, so that the vote alone has to be worth a write.
  ASSERT_OK(voter.node.step({.type = kVoteReply, .from = 1, .to = 2, .term = 2, .reject = true}));
  voter.drain();
  EXPECT_TRUE(grants(0));
  voter.restart();
  EXPECT_EQ(voter.node.vote(), 0);
  EXPECT_FALSE(grants(1));
  EXPECT_TRUE(grants(0));
}

TEST(Election, GivingAVoteRestartsTheTimeout) {
  Solo voter(
      {1}, 0,
      {.heartbeat_ticks = 1, .election_min_ticks = 2, .election_max_ticks = 3, .lease_ticks = 0});
  voter.node.tick();
  voter.answer({.type = kVote, .index = 1, .log_term = 1});
  voter.node.tick();
  EXPECT_EQ(voter.node.role(), Role::kFollower);
}

TEST(Election, NoMajorityElectsBeforeTheCandidatesOwnVoteIsDurable) {
  Solo candidate;
  candidate.node.campaign();
  candidate.answer({.type = kPreVoteReply, .term = 1});
  EXPECT_EQ(candidate.node.role(), Role::kPreCandidate) << "that grant was for an earlier term";
  ASSERT_OK(candidate.step({.type = kPreVoteReply, .term = 2}));
  for (NodeId voter : {1, 2}) ASSERT_OK(candidate.step({.type = kVoteReply, .from = voter}));
  EXPECT_EQ(candidate.node.role(), Role::kCandidate);
  candidate.drain();
  EXPECT_EQ(candidate.node.role(), Role::kLeader);
}

TEST(Election, WhoeverHearsALeaderRefusesVotesExceptInATransfer) {
  Message request{.type = kVote, .from = 2, .term = 2, .index = 1, .log_term = 1};
  Solo voter;
  voter.answer({.type = kHeartbeat});
  for (uint64_t i = 1; i < kElectionTicks; ++i) voter.node.tick();
  EXPECT_THAT(voter.answer(request), IsEmpty());
  EXPECT_EQ(voter.node.term(), 1);
  voter.node.tick();
  voter.answer(request);
  EXPECT_EQ(voter.node.vote(), 2);

  Solo other;
  other.answer({.type = kHeartbeat});
  request.transfer = true;
  other.answer(request);
  EXPECT_EQ(other.node.vote(), 2);
}

TEST(Election, AMemberThatItsOwnConfigurationLacksVotesButDoesNotCampaign) {
  Solo member;
  member.storage.set_conf_state({.voters = {2}});
  member.restart();
  member.node.campaign();
  EXPECT_THAT(member.drain(), IsEmpty());
  member.answer({.type = kVote, .from = 1, .term = 2, .index = 1, .log_term = 1});
  EXPECT_EQ(member.node.vote(), 1);
}

TEST(Election, NobodyCampaignsBeforeACommittedChangeIsApplied) {
  Solo member;
  member.answer(
      {.type = kAppend, .index = 1, .log_term = 1, .commit = 2, .entries = {addition_of(3)}});
  for (int start = 0; start < 2; ++start) {
    if (start > 0) member.restart();
    EXPECT_THAT(member.answer({.type = kTimeoutNow}), IsEmpty());
    member.node.campaign();
    EXPECT_THAT(member.drain(), IsEmpty());
  }
  ASSERT_OK(member.node.apply_change(addition_of(3)));
  member.node.tick();
  EXPECT_EQ(member.drain().size(), 3);
}

TEST(Election, ACandidateWhoLearnsOfACommittedChangeWithdraws) {
  Solo member;
  member.storage.append({addition_of(3)});
  member.restart();
  member.node.campaign();
  member.answer({.type = kPreVoteReply, .term = 2, .commit = 2, .commit_term = 1});
  EXPECT_EQ(member.node.role(), Role::kFollower);
}

TEST(Election, AChangeThatWasOverwrittenHoldsNobodyBack) {
  Solo member;
  member.storage.append({addition_of(3)});
  member.restart();
  member.answer({.type = kAppend,
                 .term = 2,
                 .index = 1,
                 .log_term = 1,
                 .commit = 2,
                 .entries = entries_from(2, {2})});
  member.node.campaign();
  EXPECT_EQ(member.node.role(), Role::kPreCandidate);
}

TEST(Election, TheFirstLeaderNeedsEveryVoterAndWritesTheConfiguration) {
  Cluster cluster(3, 3);
  cluster.isolate(2);
  cluster.run(10 * kElectionTicks);
  EXPECT_EQ(cluster.leader(), std::nullopt);
  cluster.heal();
  cluster.run(10 * kElectionTicks);
  ASSERT_NE(cluster.leader(), std::nullopt);
  Entry opening = must(cluster[2].disk().entries(1, 2, 0)).at(0);
  ASSERT_TRUE(opening.is_change());
  EXPECT_THAT(opening.change->founding->voters, ElementsAre(0, 1, 2));
}

TEST(Election, TheFirstLeadersVotersAllListTheSameVoters) {
  Cluster cluster(3, 1);
  cluster.node(1).campaign();
  cluster.settle();
  EXPECT_EQ(cluster.leader(), std::nullopt);
}

TEST(Election, NewcomersCannotFoundASecondGroupAndAnyLeadsOnceAdded) {
  Group group(3, 1);
  group.write(0);
  group.isolate(0);
  group.run(20 * kElectionTicks);
  group.heal();
  group.run(20 * kElectionTicks);
  EXPECT_EQ(group.node(1).term() + group.node(2).term(), 0);

  group.change(0, {{ChangeKind::kAddVoter, 1}});
  EXPECT_THAT(group.node(1).conf_state().voters, ElementsAre(0, 1));
  group.change(0, {{ChangeKind::kAddVoter, 2}});
  for (NodeId next : {1, 2, 0}) {
    EXPECT_THAT(group.node(next).conf_state().voters, ElementsAre(0, 1, 2));
    group.node(group.leader().value()).transfer(next);
    group.settle();
    ASSERT_EQ(group.leader(), next);
    Index index = group.write(next);
    EXPECT_EQ(group.node(next).applied(), index);
  }
}

TEST(Election, ALeaderWithoutAQuorumStepsDownAfterAnElectionTimeout) {
  Group group(3);
  group.isolate(2);
  group.run(5 * kElectionTicks);
  group.isolate(0);
  group.run(kElectionTicks - 1);
  EXPECT_EQ(group.node(0).role(), Role::kLeader);
  group.run(1);
  EXPECT_EQ(group.node(0).role(), Role::kFollower);
}

TEST(Election, AMemberWhoseTermRanAheadIsNotShutOut) {
  Group group(3);
  group[2].disk().set_hard_state({.term = 7});
  group[2].restart();
  group.write(0);
  group.run(10 * kElectionTicks);
  EXPECT_EQ(group.node(2).leader_id(), group.leader().value());
  EXPECT_EQ(group.node(2).applied(), group.checker().committed());

  Solo voter({5});
  for (MessageType type : {kPreVote, kVote}) {
    Message reply = voter.answer({.type = type, .term = 3, .index = 1, .log_term = 1}).at(0);
    EXPECT_TRUE(reply.reject);
    EXPECT_EQ(reply.term, 5);
  }
}

TEST(Election, AResignedMemberVotesAndReplicatesButNeverLeads) {
  Group group(2);
  group.node(0).resign();
  EXPECT_EQ(error_text(group.propose(0)), "not leader");
  group.node(0).campaign();
  group.run(3 * kElectionTicks);
  ASSERT_EQ(group.leader(), 1);
  Index index = group.write(1);
  EXPECT_EQ(group.node(1).committed(), index);
  group.node(1).transfer(0);
  group.run(3 * kElectionTicks);
  EXPECT_EQ(group.leader(), 1);
}

// Member 1 needs the vote of member 0, whose log is newer.
TEST(Election, AResignedMemberPassesOnTheEntriesThatMakeItRefuseItsVote) {
  Config config = kQuickConfig;
  config.max_append_bytes = 0;
  for (size_t size : {2, 3}) {
    Group group(size, size, config);
    group.isolate(1);
    Index last = 0;
    for (int i = 0; i < 20; ++i) last = group.write(0);
    group.node(0).resign();
    group.isolate(2);
    group.run(3 * kElectionTicks);
    ASSERT_EQ(group.leader(), 1) << "of " << size;
    EXPECT_EQ(group.node(1).applied(), last + 1);
  }
}

TEST(Election, AResignedMemberOffersEnoughToMakeTheCandidatesLogNewer) {
  Config config = kQuickConfig;
  config.max_append_bytes = 0;
  for (auto [commit, offered] : {std::pair{1, 4}, {0, 0}}) {
    Solo member({1, 1, 1, 3, 3}, commit, config);
    member.node.resign();
    auto sent = member.answer({.type = kPreVote, .term = 4, .index = 2, .log_term = 2});
    EXPECT_EQ(sent.at(0).entries.size(), offered) << "with commit index " << commit;
  }
}

TEST(Election, OfferedEntriesReplaceOnlyAnOlderLog) {
  for (Term term : {2, 4}) {
    Solo candidate({1, 3}, 1);
    candidate.answer({.type = kHeartbeat, .term = 4});
    candidate.node.campaign();
    candidate.answer({.type = kPreVoteReply,
                      .index = 1,
                      .log_term = 1,
                      .reject = true,
                      .entries = entries_from(2, {term, term})});
    EXPECT_EQ(candidate.stored_terms().back(), std::max<Term>(term, 3));
  }
}

// Whether the member votes for nobody and does not campaign.
bool refuses(Solo& member) {
  const bool votes =
      !member.answer({.type = kPreVote, .from = 2, .term = 9, .index = 9, .log_term = 8}).empty();
  member.node.campaign();
  return !votes && member.drain().empty();
}

TEST(Election, WhoeverHasAnsweredALeaderElectsNobodyElseForAWhile) {
  Config config = kQuickConfig;
  config.lease_ticks = kElectionTicks;
  Solo member({1}, 0, config);
  for (uint64_t i = 0; i < kElectionTicks; ++i) member.node.tick();
  EXPECT_FALSE(refuses(member));
  member.answer({.type = kHeartbeat});
  EXPECT_TRUE(refuses(member));
  // Not even in another term, in which it knows no leader.
  member.answer({.type = kVoteReply, .from = 2, .term = 5, .reject = true});
  EXPECT_EQ(member.node.term(), 5);
  EXPECT_TRUE(refuses(member));
  member.restart();
  EXPECT_TRUE(refuses(member));
  for (uint64_t i = 1; i < kElectionTicks; ++i) member.node.tick();
  EXPECT_TRUE(refuses(member));
  member.node.tick();
  EXPECT_FALSE(refuses(member));
}

TEST(Election, WhoeverHasAlwaysBeenAloneIsElectedAtOnceAfterARestart) {
  Config config = kQuickConfig;
  config.lease_ticks = kElectionTicks;
  for (const bool was_joined : {false, true}) {  // which it has still to apply
    Solo member({1, 1}, 2, config);
    if (was_joined) {
      member.storage.append({addition_of(3)});
    }
    member.storage.set_conf_state({.voters = {0}, .index = 1});
    member.restart();
    EXPECT_EQ(refuses(member), was_joined);
  }
}

// Member 0 has told the other that it is removed, and is slow to apply that itself.
TEST(Election, WhoeverIsLeftAloneKeepsItsPromiseToTheLeaverAcrossARestart) {
  Config config = kQuickConfig;
  config.lease_ticks = kElectionTicks;
  Group group(2, 2, config);
  group.run(2 * kHeartbeatTicks);
  const auto settle_without_applying_at_zero = [&] {
    for (bool busy = true; busy;) {
      busy = !group.network().empty();
      for (Message& message : std::exchange(group.network(), {})) group.deliver(std::move(message));
      for (NodeId id : {0, 1}) busy |= group[id].drive();
      busy |= group[1].apply() || group[1].confirm();
    }
  };
  ASSERT_OK(group.node(0).propose_change({{ChangeKind::kRemove, 0}}));
  settle_without_applying_at_zero();
  EXPECT_THAT(group.node(1).conf_state().voters, ElementsAre(1));
  group[1].restart();
  group.node(1).campaign();
  settle_without_applying_at_zero();
  if (group.node(1).role() == Role::kLeader) (void)group.propose(1);
  settle_without_applying_at_zero();
  group[0].read_at_once();
  EXPECT_GT(group[0].reads_at_once(), 0);
  group.run(kElectionTicks);
  EXPECT_EQ(group.leader(), 1);
}

// Another entry had committed this one, and all copies of that are lost.
TEST(Election, WhatContradictsACommittedEntryMakesNoLogNewer) {
  for (const Index known : {2, 3, 4}) {
    Solo voter({1, 3, 3});
    auto sent = voter.answer({.type = kPreVote,
                              .term = 4,
                              .index = known,
                              .log_term = 2,
                              .commit = known,
                              .commit_term = 2});
    EXPECT_FALSE(sent.at(0).reject);
    EXPECT_EQ(voter.node.last_index(), 1);
  }

  Solo candidate({1, 3, 3});
  candidate.storage.put_in_doubt(3);
  candidate.restart();
  candidate.node.campaign();
  for (const NodeId voter : {1, 2}) {
    ASSERT_OK(candidate.step(
        {.type = kPreVoteReply, .from = voter, .term = 5, .commit = 2, .commit_term = 2}));
  }
  EXPECT_EQ(candidate.node.role(), Role::kFollower);
}

// The candidate had more when it first asked in this term, and has lost its disk since.
TEST(Election, NoVoteCountsForAnotherLog) {
  Solo candidate;
  candidate.node.campaign();
  candidate.answer({.type = kPreVoteReply, .term = 2, .index = 2, .log_term = 1});
  EXPECT_EQ(candidate.node.role(), Role::kPreCandidate);
  candidate.answer({.type = kPreVoteReply, .term = 2});
  candidate.answer({.type = kVoteReply, .index = 2, .log_term = 1});
  EXPECT_EQ(candidate.node.role(), Role::kCandidate);
}

TEST(Election, ACandidateInDoubtAlsoNeedsThoseWhomItsLogAdds) {
  Solo candidate;
  candidate.storage.append({addition_of(3)});
  candidate.storage.put_in_doubt(1);
  candidate.restart();
  candidate.node.campaign();
  for (const NodeId voter : {1, 2, 3}) {
    EXPECT_EQ(candidate.node.role(), Role::kPreCandidate);
    ASSERT_OK(candidate.step({.type = kPreVoteReply, .from = voter, .term = 3, .in_doubt = true}));
  }
  EXPECT_EQ(candidate.node.role(), Role::kCandidate);
}

TEST(Election, NoMessageTakesAGroupToTheLastTerm) {
  Solo member;
  constexpr Term kFarthest = (Term{1} << 42) + 1;
  EXPECT_FALSE(member.step({.type = kHeartbeat, .term = kFarthest + 1}));
  EXPECT_EQ(member.node.term(), 1);
  EXPECT_OK(member.step({.type = kHeartbeat, .term = kFarthest}));
  EXPECT_EQ(member.node.term(), kFarthest);
}

TEST(Transfer, WaitsForTheTargetToHaveTheWholeLog) {
  Group group(3);
  group.isolate(2);
  group.write(0);
  group.heal();
  group.node(0).transfer(2);
  group.settle();
  EXPECT_EQ(group.node(2).term(), 1);
  EXPECT_EQ(error_text(group.propose(0)), "leadership is being transferred");
  EXPECT_EQ(error_text(group.node(0).propose_change({{ChangeKind::kRemove, 1}})),
            "leadership is being transferred");
  group.run(kHeartbeatTicks);
  EXPECT_EQ(group.leader(), 2);
}

TEST(Transfer, ATargetThatHasLostEntriesIsInDoubt) {
  Solo target({1, 1});
  target.answer({.type = kTimeoutNow, .index = 3, .log_term = 1});
  EXPECT_EQ(target.node.role(), Role::kFollower);
  EXPECT_TRUE(target.node.is_in_doubt());
  target.restart();
  EXPECT_TRUE(target.node.is_in_doubt());
}

TEST(Transfer, IsGivenUpAfterAnElectionTimeout) {
  Group group(3);
  group.isolate(2);
  group.node(0).transfer(2);
  group.run(kElectionTicks - 1);
  group.node(0).transfer(2);
  EXPECT_FALSE(group.propose(0));
  group.run(1);
  EXPECT_OK(group.propose(0));
}

TEST(Transfer, EndsWhenItsTargetIsRemoved) {
  Group group(3);
  group.isolate(2);
  ASSERT_OK(group.node(0).propose_change({{ChangeKind::kRemove, 2}}));
  group.node(0).transfer(2);
  group.settle();
  EXPECT_OK(group.propose(0));
}

TEST(Transfer, PutsOffLeavingAJointConfiguration) {
  Group group(4, 3);
  group.isolate(2);
  Index enter =
      must(group.node(0).propose_change({{ChangeKind::kAddVoter, 3}, {ChangeKind::kAddVoter, 2}}));
  group.node(0).transfer(2);
  group.run(kElectionTicks - 1);
  EXPECT_EQ(group.node(0).last_index(), enter);
  group.node(0).tick();
  EXPECT_EQ(error_text(group.node(0).propose_change({{ChangeKind::kRemove, 1}})),
            "a configuration change is already in flight");
  group.settle();
  EXPECT_FALSE(group.node(0).conf_state().joint());
}

TEST(Transfer, OnlyALeaderHandsOverAndOnlyToAnotherVoter) {
  Group group(4, 3);
  group.change(0, {{ChangeKind::kAddLearner, 3}});
  for (NodeId target : {0, 3, 9}) group.node(0).transfer(target);
  group.node(1).transfer(2);
  group.settle();
  EXPECT_OK(group.propose(0));
}

}  // namespace
}  // namespace kelbrant::raft::core
