#include <algorithm>

#include "base/random.h"
#include "raft/core/testing/scripted.h"

namespace kelbrant::raft::core {
namespace {

using enum MessageType;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(RawNode, ALoneVoterLeadsAndCommitsOnlyOnceItsWritesAreDurable) {
  MemoryStorage storage({0});
  for (Index opening : {1, 3}) {
    RawNode node = must(RawNode::create({.applied = opening - 1}, storage));
    node.campaign();
    Ready vote = must(node.ready());
    EXPECT_TRUE(vote.must_sync);
    EXPECT_EQ(vote.hard_state->vote, 0);
    EXPECT_EQ(node.role(), Role::kCandidate);
    ASSERT_OK(node.advance_append());

    EXPECT_EQ(must(node.propose("write")), opening + 1);
    Ready ready = must(node.ready());
    EXPECT_EQ(ready.soft_state, (SoftState{0, Role::kLeader}));
    EXPECT_EQ(node.committed(), opening - 1);
    storage.append(ready.entries);
    storage.set_hard_state(*ready.hard_state);
    LightReady light = must(node.advance_append());
    EXPECT_EQ(light.commit, opening + 1);
    EXPECT_EQ(light.committed_entries.at(1).data, ready.entries.at(1).data);
    EXPECT_FALSE(node.has_ready());
  }
}

TEST(RawNode, ALeadersAppendsLeaveEarlyAndItsOwnCopyCountsOnlyWhenWritten) {
  Solo leader;
  leader.win();
  ASSERT_OK(leader.node.propose("x"));
  ASSERT_OK(leader.step({.type = kAppendReply, .index = 3, .log_term = 2}));
  EXPECT_EQ(leader.node.committed(), 2);
  ASSERT_OK(leader.step({.type = kAppendReply, .from = 2, .index = 3, .log_term = 2}));
  EXPECT_EQ(leader.node.committed(), 3);
  Ready ready = must(leader.node.ready());
  EXPECT_EQ(ready.committed_entries.back().index, 2);
  EXPECT_EQ(ready.early_messages.size(), 2);
}

TEST(RawNode, AFollowerAnswersAndAppliesOnlyAfterItsWrite) {
  Solo follower({1, 1});
  ASSERT_OK(follower.step({.type = kAppend,
                           .term = 2,
                           .index = 1,
                           .log_term = 1,
                           .commit = 2,
                           .entries = entries_from(2, {2})}));
  Ready ready = must(follower.node.ready());
  EXPECT_THAT(ready.early_messages, IsEmpty());
  EXPECT_EQ(ready.late_messages.size(), 1);
  EXPECT_EQ(ready.committed_entries.size(), 1);
  follower.storage.append(ready.entries);
  EXPECT_EQ(must(follower.node.advance_append()).committed_entries.at(0).term, 2);
}

TEST(RawNode, ANewCommitIndexNeedsNoWriteAndRidesOnTheNextOne) {
  Solo follower;
  ASSERT_OK(follower.step({.type = kHeartbeat, .index = 1, .log_term = 1, .commit = 1}));
  EXPECT_FALSE(must(follower.node.ready()).must_sync);
  ASSERT_OK(follower.node.advance_append());
  ASSERT_OK(
      follower.step({.type = kAppend, .index = 1, .log_term = 1, .entries = entries_from(2, {1})}));
  EXPECT_EQ(must(follower.node.ready()).hard_state, (HardState{.term = 1, .commit = 1}));
}

TEST(RawNode, HandsOutNoMoreThanTheByteLimitAndALargerEntryAlone) {
  Solo member({}, 0, {.max_unapplied_bytes = 1000});
  Index index = 0;
  for (size_t size : {400, 400, 400, 5000, 100, 100}) {
    auto command = std::make_shared<Bytes>(size - Entry::kOverhead, 'x');
    member.storage.append({{.term = 1, .index = ++index, .data = command}});
  }
  member.storage.set_hard_state({.term = 1, .commit = index});
  member.restart();
  for (auto [applied, handed_out] : {std::pair{0, 2}, {2, 3}, {3, 4}, {4, 6}}) {
    member.node.advance_apply_to(applied);
    member.drain();
    EXPECT_EQ(member.handed_out.size(), handed_out);
  }
}

TEST(RawNode, StartsBehindASnapshotThatIsNewerThanItsHardState) {
  Solo member({});
  member.storage.install({{{.voters = {0}}, 100, 4}});
  member.restart();
  EXPECT_EQ(member.node.applied(), 100);
  member.node.campaign();
  member.drain();
  EXPECT_EQ(member.node.term(), 5);
  EXPECT_EQ(must(member.node.propose("x")), 102);
}

TEST(RawNode, RefusesSettingsThatCannotWork) {
  MemoryStorage storage({0});
  for (const Config& config : {Config{.heartbeat_ticks = 0},
                               {.heartbeat_ticks = 100},
                               {.election_max_ticks = 100},
                               {.applied = 1},
                               {.max_inflight_appends = 0},
                               {.max_inflight_bytes = 0}}) {
    auto node = RawNode::create(config, storage);
    ASSERT_FALSE(node);
    EXPECT_EQ(node.error().kind(), RaftError::Kind::kInvalidConfig);
  }
}

struct FailingStorage : MemoryStorage {
  using MemoryStorage::MemoryStorage;

  StorageResult<Snapshot> snapshot(Index) override {
    ++asked;
    return fail(error);
  }

  StorageError error{StorageError::Kind::kTemporarilyUnavailable};
  int asked = 0;
};

TEST(RawNode, AsksAgainForAnUnavailableSnapshotAndReportsOtherFailures) {
  FailingStorage storage({0});
  storage.install({{{.voters = {0}, .learners = {1}}, 5, 1}});
  RawNode node = must(RawNode::create({}, storage));
  auto drain = [&]() -> Result<> {
    while (node.has_ready()) {
      storage.append(TRY(node.ready()).entries);
      TRY(node.advance_append());
    }
    return {};
  };
  node.campaign();
  ASSERT_OK(drain());
  ASSERT_OK(node.step({.type = kAppendReply, .from = 1, .term = 2, .index = 5, .reject = true}));
  ASSERT_OK(drain());
  EXPECT_EQ(storage.asked, 1);

  storage.error = StorageError(StorageError::Kind::kOther, "disk on fire");
  ASSERT_OK(node.step({.type = kHeartbeatReply, .from = 1, .term = 2}));
  EXPECT_EQ(error_text(drain()), "disk on fire");
}

TEST(RawNode, AnImpossibleMessageIsAnErrorAndLeavesTheLogAlone) {
  auto snapshot = [](Index index, Term term, std::vector<NodeId> voters) {
    return std::make_shared<Snapshot>(Snapshot{{{.voters = std::move(voters)}, index, term}});
  };
  const std::pair<Message, std::string> cases[] = {
      {{.type = MessageType{99}}, "unknown type"},
      {{.type = kHeartbeat, .to = 2}, "meant for another member"},
      {{.type = kHeartbeat, .from = 2}, "this term has another leader"},
      {{.type = kHeartbeat, .term = ~Term{0}}, "impossible term"},
      {{.type = kAppend, .index = 3}, "impossible log position"},
      {{.type = kAppend, .entries = entries_from(2, {1})}, "entries are not consecutive"},
      {{.type = kAppend, .entries = entries_from(1, {2, 1})}, "terms of entries are out of order"},
      {{.type = kAppend, .entries = entries_from(1, {3})}, "terms of entries are out of order"},
      {{.type = kAppend, .entries = entries_from(1, {1, 1})}, "it contradicts a committed entry"},
      {{.type = kAppend, .index = 2, .log_term = 1}, "it contradicts a committed entry"},
      {{.type = kSnapshot}, "the snapshot is missing"},
      {{.type = kSnapshot, .snapshot = snapshot(9, 2, {})}, "the snapshot lists no voter"},
      {{.type = kSnapshot, .snapshot = snapshot(9, 1, {1})}, "it contradicts a committed entry"},
  };
  for (const auto& [message, why] : cases) {
    Solo follower({1, 2, 2}, 2);
    follower.answer({.type = kHeartbeat});
    EXPECT_EQ(error_text(follower.step(message)), "invalid message: " + why);
    EXPECT_THAT(follower.drain(), IsEmpty());
    EXPECT_THAT(follower.stored_terms(), ElementsAre(1, 2, 2));
  }

  Solo leader;
  leader.win();
  for (const Message& reply : {Message{.type = kAppendReply, .index = 3, .log_term = 2},
                               {.type = kAppendReply, .index = 2, .log_term = 1},
                               {.type = kHeartbeatReply, .round = 5}}) {
    EXPECT_EQ(error_text(leader.step(reply)), "invalid message: it answers what was never sent");
  }
}

// Numbers close to the node's own get furthest; the extreme ones look for overflows.
Message odd_message(Random& random, const RawNode& node) {
  auto near = [&](uint64_t number) {
    if (random.one_in(200)) return (~uint64_t{0} >> random.below(2)) - random.below(3);
    return random.one_in(2) ? number : random.one_in(8) ? 0 : number + 1 - random.below(4);
  };
  auto conf = [&] {
    return ConfState{{random.below(2), random.below(4)},
                     {random.below(4)},
                     std::vector<NodeId>(random.below(2), random.below(4)),
                     {},
                     near(2)};
  };
  Message message{.type = MessageType(random.below(14)),
                  .from = random.below(4),
                  .term = near(node.term()),
                  .index = near(node.last_index()),
                  .log_term = near(node.term()),
                  .commit = near(node.committed()),
                  .commit_term = near(node.term()),
                  .hint = near(node.committed()),
                  .round = near(0),
                  .reject = random.one_in(3),
                  .transfer = random.one_in(8)};
  if (random.one_in(2)) message.context = Context{};
  if (random.one_in(2)) {
    message.snapshot =
        std::make_shared<Snapshot>(Snapshot{{conf(), message.index, message.log_term}});
  }
  for (Index index = message.index + 1; random.one_in(2); ++index) {
    message.entries.push_back({.term = near(message.term), .index = index});
    if (random.one_in(3)) continue;
    ConfChange change{{random.below(3), {ChangeKind(random.below(4)), random.below(4)}}};
    if (random.one_in(4)) change.founding = conf();
    message.entries.back().change = std::make_shared<ConfChange>(change);
  }
  return message;
}

TEST(RawNode, NoMessageBreaksIt) {
  Random random(test_seed());
  for (int life = 0; life < 2000; ++life) {
    Solo member({1, 1, 2}, 1);
    RawNode& node = member.node;
    if (random.one_in(2)) member.win();
    for (int step = 0; step < 100; ++step) {
      HardState before{node.term(), node.vote(), node.committed()};
      (void)node.step(odd_message(random, node));
      ASSERT_GE(node.term(), before.term);
      ASSERT_GE(node.committed(), before.commit);
      ASSERT_LE(node.committed(), node.last_index());
      random.one_in(20) ? node.campaign() : node.tick();
      if (random.one_in(2)) continue;

      member.drain();
      ASSERT_GE(must(member.storage.last_index()), node.last_index());
      ASSERT_TRUE(std::ranges::is_sorted(member.stored_terms()));
      for (const Entry& entry : std::exchange(member.handed_out, {})) {
        if (entry.is_change()) (void)node.apply_change(entry);
        node.advance_apply_to(entry.index);
      }
    }
  }
}

}  // namespace
}  // namespace kelbrant::raft::core
