// Groups of several members: elections, membership, reads and failures.

#include <atomic>
#include <set>
#include <thread>

#include "exec/replica/testing/test_group.h"
#include "raft/dod_storage.h"
#include "wire/codec.h"

namespace kelbrant::exec {
namespace {

using namespace std::chrono_literals;
using raft::NodeId;
using raft::core::ChangeKind;
using raft::core::Message;
using raft::core::MessageType;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

const ReplicaOptions kThree{.peers = {0, 1, 2}};

// Nobody campaigns or steps down unless the test makes it.
const ReplicaOptions kThreePatient{.peers = {0, 1, 2}, .election_ticks = 100'000, .lease_ticks = 0};

void start_with_leader_zero(TestGroup& group) {
  group.start_all(kThreePatient);
  must(group[0].node().campaign());
  group.converge();
}

raft::Awaited<raft::Applied> write_later(const Replica& replica, std::string text) {
  raft::Awaited<raft::Applied> answer;
  replica.node().inbox().post(
      raft::msg::Propose{wire::encode(command(std::move(text))), answer.reply()});
  return answer;
}

// Appends to the log of a stopped member, because a running one proposes one change at a time.
void append_changes(FileSystem& disk, std::vector<raft::core::Change> changes) {
  const auto store = must(raft::RaftStore::open("/node/raft", disk, rivize::SyncMode::kFull));
  const auto log = must(raft::DodStorage::open(store, kTestShard));
  const raft::Entry entry{
      .term = log->hard_state().term,
      .index = must(log->last_index()) + 1,
      .change = std::make_shared<raft::core::ConfChange>(raft::core::ConfChange{changes})};
  must(log->append_and_hardstate({&entry, 1}, log->hard_state()));
}

TEST(Group, NewcomersElectNobodyUntilTheNodeWithTheDataAddsThem) {
  TestGroup group;
  group.start(0, {.peers = {0}});
  group.write("old");
  group.network().isolate(0);

  std::atomic<int> attempts[3] = {};
  group.network().set_filter([&](Message& message) {
    attempts[message.from] += message.type == MessageType::kPreVote;
    EXPECT_NE(message.type, MessageType::kVote);
    return true;
  });
  for (const NodeId id : {1, 2}) group.start(id, {.peers = {0, 1, 2}, .election_ticks = 10});
  ASSERT_TRUE(eventually([&] { return attempts[1] >= 3 && attempts[2] >= 3; }));
  for (const NodeId id : {1, 2}) EXPECT_EQ(must(group[id].node().status()).term, 0);

  group.network().set_filter(nullptr);
  group.network().heal();
  for (const NodeId id : {1, 2}) group.start(id, kThree);
  for (const NodeId id : {1, 2}) group.change(ChangeKind::kAddVoter, id);
  for (const NodeId id : {1, 2, 0}) {
    group.make_leader(id);
    group.write("new");
    EXPECT_EQ(group.converge().front(), "old");
    EXPECT_THAT(must(group[id].node().conf_state()).voters, ElementsAre(0, 1, 2));
  }
}

TEST(Group, AFollowerTakesNoWriteAndReadsOnlyWhatItHasApplied) {
  TestGroup group;
  start_with_leader_zero(group);
  EXPECT_EQ(error_text(apply(group[1].node(), command("a"))), "raft proposal lost leadership");

  group.network().set_filter(
      [](Message& message) { return message.to != 1 || message.type != MessageType::kAppend; });
  const raft::Index written = must(group[0].write("b")).index;
  EXPECT_EQ(error_text(group[1].node().read_index(100ms)),
            "linearizable read-index barrier timed out");

  group.network().set_filter(nullptr);
  EXPECT_EQ(must(group[1].node().read_index(30s)), written);
  EXPECT_THAT(stored_commands(group[1].store()), ElementsAre("b"));
}

TEST(Group, AReadWaitsForTheNextLeaderUnlessOnlyTheLeaderMayAnswerIt) {
  TestGroup group;
  group.start_all(kThree);
  group.write("a");
  const NodeId leader = group.leader();
  EXPECT_TRUE(eventually([&] { return group[leader].node().shared_status().has_newest_state(); }));
  EXPECT_TRUE(group[leader].node().shared_status().is_current());

  group.network().isolate(leader);
  const auto read = [&](NodeId id, raft::Reader reader) {
    raft::Awaited<raft::Index> answer;
    group[id].node().inbox().post(
        raft::msg::ReadIndex{raft::Instant::max(), reader, answer.reply()});
    return answer;
  };
  auto at_leader = read(leader, raft::Reader::kLeader);
  auto elsewhere = read((leader + 1) % 3, raft::Reader::kAnyMember);
  EXPECT_EQ(error_text(at_leader.wait()), "not leader");
  EXPECT_FALSE(group[leader].node().shared_status().has_newest_state());
  EXPECT_OK(elsewhere.wait());
}

TEST(Group, AMemberIsCurrentOnlyOnceItHasAppliedWhatItsLeaderHadCommitted) {
  TestGroup group;
  start_with_leader_zero(group);
  const auto is_current = [&](NodeId id) { return group[id].node().shared_status().is_current(); };
  EXPECT_TRUE(eventually([&] { return is_current(2); }));

  group.cut_power(2);
  must(group[0].write("a"));
  std::atomic<int> heartbeats = 0;
  group.network().set_filter([&](Message& message) {
    if (message.to == 2 && message.type == MessageType::kHeartbeat) ++heartbeats;
    return message.to != 2 || message.type != MessageType::kAppend;
  });
  group.start(2, kThreePatient);
  EXPECT_TRUE(eventually([&] { return heartbeats > 3; }));
  EXPECT_TRUE(group[2].node().shared_status().is_member());
  EXPECT_FALSE(is_current(2));

  group.network().set_filter(nullptr);
  EXPECT_TRUE(eventually([&] { return is_current(2); }));
}

TEST(Group, AWriteWaitsForTheDiskOfAMajority) {
  TestGroup group;
  start_with_leader_zero(group);
  group.cut_power(2);
  std::atomic<bool> held = true;
  group.disk(1).before_each([&](const FileOperation& operation) {
    if (operation.kind == FileOp::kSync) held.wait(true);
  });
  auto answer = write_later(group[0], "a");
  EXPECT_FALSE(answer.arrives_within(100ms));
  EXPECT_EQ(error_text(group[1].node().read_index(1ms)),
            "linearizable read-index barrier timed out");
  held = false;
  held.notify_all();
  EXPECT_OK(answer.wait());
  group.cut_power(1);
}

TEST(Group, ADeposedLeaderAnswersAllWhoWaitAndLosesWhatNobodyElseHas) {
  TestGroup group;
  start_with_leader_zero(group);
  group.network().isolate(0);
  std::vector<raft::Awaited<raft::Applied>> writes;
  for (int i = 0; i < 3; ++i) writes.push_back(write_later(group[0], "lost"));
  raft::Awaited<raft::ConfState> change;
  group[0].node().inbox().post(raft::msg::ConfChange{{ChangeKind::kAddLearner, 9}, change.reply()});
  EXPECT_EQ(error_text(group[0].node().read_index(50ms)),
            "linearizable read-index barrier timed out");

  for (const NodeId id : {1, 2}) group.start(id, kThree);
  group.write("kept");
  group.network().heal();
  for (auto& write : writes) {
    EXPECT_EQ(error_text(write.wait()), "proposal dropped (leadership lost)");
  }
  EXPECT_EQ(error_text(change.wait()), "proposal dropped (leadership lost)");
  EXPECT_THAT(group.converge(), Not(Contains("lost")));
  EXPECT_TRUE(must(group[0].node().conf_state()).learners.empty());
}

TEST(Group, ALeaderThatHandsOverSendsItsWritersElsewhere) {
  TestGroup group;
  start_with_leader_zero(group);
  group.network().isolate(1);
  ASSERT_OK(group[0].node().transfer_leader(1));
  EXPECT_EQ(error_text(group[0].write("a")), "not leader");
  group.network().heal();
  ASSERT_TRUE(eventually([&] { return group[1].node().is_leader(); }));
  EXPECT_OK(group[1].write("b"));
}

TEST(Group, ALeaderThatRemovesItselfIsAnsweredAndStepsDown) {
  TestGroup group;
  start_with_leader_zero(group);
  EXPECT_THAT(must(group[0].node().propose_conf_change({ChangeKind::kRemove, 0})).voters,
              ElementsAre(1, 2));
  EXPECT_FALSE(group[0].node().is_leader());
}

TEST(Group, AJointConfigurationOutlivesAnImageAndAPowerCutAndIsLeftByTheNextLeader) {
  TestGroup group;
  const auto conf_becomes = [&](NodeId id, const raft::ConfState& conf) {
    return eventually([&] { return must(group[id].node().conf_state()) == conf; });
  };
  start_with_leader_zero(group);
  group.write("a");
  group.stop(0);
  append_changes(group.disk(0), {{ChangeKind::kRemove, 1},
                                 {ChangeKind::kAddLearner, 2},
                                 {ChangeKind::kAddVoter, 3},
                                 {ChangeKind::kAddVoter, 4}});
  // The entry that would leave the joint configuration reaches nobody.
  group.network().set_filter([](Message& message) {
    std::erase_if(message.entries, [](const raft::Entry& entry) { return entry.index > 4; });
    return true;
  });
  for (const NodeId id : {0, 1, 2, 3}) group.start(id, kThreePatient);
  ASSERT_OK(group[0].node().campaign());
  const raft::ConfState joint{.voters = {0, 3, 4},
                              .voters_outgoing = {0, 1, 2},
                              .learners_next = {2},
                              .index = 3,
                              .term = 1};
  ASSERT_TRUE(conf_becomes(0, joint));
  ASSERT_EQ(must(group[0].node().compact()), 4);
  group.start(4, kThreePatient);
  for (const NodeId id : {1, 2, 3, 4}) ASSERT_TRUE(conf_becomes(id, joint));
  for (const NodeId id : {0, 1, 2, 3, 4}) group.cut_power(id);
  group.network().set_filter(nullptr);

  // A majority of the new voters, and of all five, but not of the old ones.
  for (const NodeId id : {2, 3, 4}) {
    group.start(id, kThreePatient);
    EXPECT_EQ(must(group[id].node().conf_state()), joint);
  }
  ASSERT_OK(group[3].node().campaign());
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(must(group[3].node().status()).role, raft::core::Role::kPreCandidate);

  group.start(1, kThreePatient);
  ASSERT_OK(group[3].node().campaign());
  raft::ConfState left{.voters = {0, 3, 4}, .learners = {2}, .index = 6};
  ASSERT_TRUE(eventually([&] { return group[3].node().is_leader(); }));
  left.term = must(group[3].node().status()).term;
  ASSERT_TRUE(conf_becomes(3, left));
  for (const NodeId id : {1, 2}) group.stop(id);
  group.write("b");

  for (const NodeId id : {0, 2, 4}) group.start(id, kThreePatient);
  EXPECT_THAT(group.converge(), ElementsAre("a", "b"));
  for (const NodeId id : {0, 2, 4}) EXPECT_EQ(must(group[id].node().conf_state()), left);
}

// The entry from before the restart commits first, and must not answer the new proposal.
TEST(Group, AnEntryFromBeforeARestartAnswersNoNewProposal) {
  TestGroup group;
  start_with_leader_zero(group);
  group.network().set_filter([](Message& message) { return message.type != MessageType::kAppend; });
  for (int life = 0; life < 2; ++life) {
    for (const NodeId id : {0, 1, 2}) group.start(id, kThreePatient);
    ASSERT_OK(group[0].node().campaign());
    ASSERT_TRUE(eventually([&] { return group[0].node().is_leader(); }));
    auto answer = write_later(group[0], std::to_string(life));
    // After the empty entry of its election.
    ASSERT_TRUE(eventually([&] { return must(group[0].node().status()).persisted_entries == 2; }));
    if (life == 0) continue;
    group.network().set_filter(nullptr);
    EXPECT_EQ(must(answer.wait()).index, 5);
  }
  EXPECT_THAT(group.converge(), ElementsAre("0", "1"));
}

TEST(Group, WhenTheLeadersApplyThreadFailsAnotherMemberTakesTheNextWrite) {
  TestGroup group;
  ReplicaOptions fragile = kThreePatient;
  fragile.apply_batch = [](auto&&...) { return fail(graph::malformed("bad row")); };
  group.start(0, fragile);
  for (const NodeId id : {1, 2}) group.start(id, kThreePatient);
  ASSERT_OK(group[0].node().campaign());
  group.converge();
  EXPECT_EQ(error_text(group[0].write("a")),
            "raft: committed effects batch storage apply failed: malformed data: bad row");

  // With node 2 gone, node 1 needs the vote and the disk of node 0.
  ASSERT_TRUE(eventually([&] { return group[1].node().applied() == 2; }));
  group.cut_power(2);
  ASSERT_TRUE(eventually([&] { return !group[0].node().is_leader(); }));
  ASSERT_OK(group[1].node().campaign());
  EXPECT_EQ(group.leader(), 1);
  group.write("b");

  group.start(0, kThree);
  EXPECT_EQ(group.converge().front(), "a");
}

// Flips the last byte that the member has written to its log.
void damage_log(FileSystem& disk) {
  for (const std::string& name : must(disk.list("/node/raft"))) {
    const std::string path = "/node/raft/" + name;
    if (!name.starts_with("unified-wal-")) continue;
    Bytes content = must(disk.read_file(path, 1 << 20));
    const size_t last = content.find_last_not_of('\0');
    if (last == Bytes::npos) continue;
    content[last] ^= 1;
    ASSERT_OK(disk.replace_file(path, path + ".tmp", content));
  }
}

// Member 2 helped to commit what member 1 lacks, and has forgotten it. So it may elect member 1
// only together with member 0.
TEST(Group, AMemberThatLostTheEndOfItsLogLetsNothingConfirmedBeLost) {
  TestGroup group;
  start_with_leader_zero(group);
  group.write("a");
  group.converge();
  group.stop(1);
  group.write("b");
  group.stop(0);
  group.cut_power(2, PowerLoss::kEverything);
  damage_log(group.disk(2));

  for (const NodeId id : {1, 2}) group.start(id, kThree);
  std::this_thread::sleep_for(1s);
  for (const NodeId id : {1, 2}) EXPECT_FALSE(group[id].node().is_leader());
  group.start(0, kThree);
  group.write("c");
  EXPECT_THAT(group.converge(), ElementsAre("a", "b", "c"));
}

TEST(Group, WhenAllHaveLostTheirLogsTheyGoOnFromTheNewestState) {
  TestGroup group;
  start_with_leader_zero(group);
  group.write("a");
  group.converge();
  group.stop(1);
  group.write("b");
  for (const NodeId id : {0, 1, 2}) {
    group.stop(id);
    ASSERT_OK(group.disk(id).rename("/node/raft", "/node/lost"));
  }
  group.start_all(kThree);
  group.write("c");
  EXPECT_THAT(group.converge(), ElementsAre("a", "b", "c"));
}

TEST(Group, PowerCutsLoseNoAnsweredWriteAndApplyNoneTwice) {
  Mutex mutex;
  std::set<std::string> answered;
  TestGroup group;
  Random random(test_seed());
  const ReplicaOptions options{.peers = {0, 1, 2}, .election_ticks = 15};
  group.start_all(options);

  int next = 0;
  for (int round = 0; round < 12; ++round) {
    const NodeId leader = group.leader();
    for (int i = 0; i < 30; ++i) {
      const std::string text = std::to_string(next++);
      const auto note = [&, text](const raft::Result<raft::Applied>& applied) {
        MutexLock lock(mutex);
        if (applied) answered.insert(text);
      };
      group[leader].node().inbox().post(raft::msg::Propose{wire::encode(command(text)), note});
      if (random.one_in(20)) group[random.below(3)].node().inbox().post(raft::msg::Compact{});
      if (random.one_in(3)) std::this_thread::sleep_for(random.below(300) * 1us);
    }
    std::vector<NodeId> victims = {random.below(3)};
    if (random.one_in(3)) victims = {0, 1, 2};
    for (const NodeId id : victims) group.cut_power(id, static_cast<PowerLoss>(random.below(3)));
    if (victims.size() == 1 && random.one_in(2)) {
      group.write("while one is down");
      (void)group[group.leader()].node().compact();
    }
    for (const NodeId id : victims) group.start(id, options);
  }

  group.write("after all others");  // which may still be on their way
  const std::vector<std::string> commands = group.converge();
  MutexLock lock(mutex);
  EXPECT_FALSE(answered.empty());
  for (const std::string& text : answered) EXPECT_EQ(std::ranges::count(commands, text), 1) << text;
}

}  // namespace
}  // namespace kelbrant::exec
