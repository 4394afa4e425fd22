// Groups whose logs have been compacted: how images travel, and what crashes do to that.

#include <atomic>
#include <thread>

#include "base/testing/child_process.h"
#include "exec/replica/testing/test_group.h"
#include "raft/codec.h"
#include "storage/key.h"
#include "storage/snapshot/snapshot.h"
#include "storage/testing/shard_image.h"

namespace kelbrant::exec {
namespace {

using namespace std::chrono_literals;
using raft::NodeId;
using raft::Outcome;
using raft::core::ChangeKind;
using raft::core::Message;
using raft::core::MessageType;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

// Node 0 is the only voter, so no election gets in the way. It repeats a snapshot after 100 ms.
const ReplicaOptions kLoneVoter{.peers = {0}, .heartbeat_ticks = 1, .election_ticks = 10};

// Leaves learner 1 isolated with only the command "old", behind a snapshot that also holds "new".
void leave_learner_behind(TestGroup& group) {
  for (const NodeId id : {0, 1}) group.start(id, kLoneVoter);
  group.change(ChangeKind::kAddLearner, 1);
  group.write("old");
  group.converge();
  group.network().isolate(1);
  group.write("new");
  must(group[0].node().compact());
}

TEST(GroupSnapshot, ALearnerAddedAfterCompactionCatchesUpIsPromotedAndWinsAnElection) {
  TestGroup group;
  const ReplicaOptions options{.peers = {0, 1}};
  group.start_all(options);
  group.write("a");
  group.converge();
  for (const NodeId id : {0, 1}) ASSERT_OK(group[id].node().compact());

  std::atomic<bool> unnamed = false;
  group.network().set_filter([&](Message& message) {
    if (message.snapshot) unnamed = message.snapshot->meta.conf.learners.empty();
    return true;
  });
  group.start(2, options);
  group.change(ChangeKind::kAddLearner, 2);
  EXPECT_THAT(group.converge(), Contains("a"));
  EXPECT_TRUE(unnamed);
  EXPECT_THAT(must(group[2].node().conf_state()).learners, ElementsAre(2));

  group.change(ChangeKind::kAddVoter, 2);
  group.converge();
  group.cut_power(0);
  group.start(1, {.campaigns = false});
  group.start(2, options);
  group.write("b");
  EXPECT_EQ(group.leader(), 2);
  EXPECT_EQ(group.converge().back(), "b");
}

TEST(GroupSnapshot, AFollowerKeepsItsLogUntilAnImageIsSoundAndThenServesItItself) {
  TestGroup group;
  const ReplicaOptions options{.peers = {0, 1, 2}};
  group.start_all(options);
  group.write("old");
  group.converge();
  group.network().isolate(2);
  group.write("new");
  for (const NodeId id : {0, 1}) {
    ASSERT_TRUE(eventually([&] { return group[id].node().read_index(100ms).has_value(); }));
    ASSERT_OK(group[id].node().compact());
  }

  const raft::RaftNode& follower = group[2].node();
  const raft::Index kept = must(follower.status()).last_log;
  std::atomic<int> fetches = 0;
  group.network().set_image_hook([&](NodeId, Bytes& image) -> Outcome<> {
    EXPECT_EQ(must(follower.status()).last_log, kept);
    if (++fetches == 1) return fail(raft::Failure{"the line went dead"});
    if (fetches == 2) image[image.size() / 2] ^= 1;
    return {};
  });
  testing::internal::CaptureStderr();
  group.network().heal();
  EXPECT_THAT(group.converge(), Contains("new"));
  const std::string printed = testing::internal::GetCapturedStderr();
  EXPECT_EQ(fetches, 3);
  EXPECT_THAT(printed, HasSubstr("raft group 3 node 2: the line went dead\n"));
  EXPECT_THAT(printed, testing::ContainsRegex(
                           "raft group 3 node 2: fetched snapshot 3-[0-9]+-[0-9]+ failed "
                           "verification: [0-9]+ bytes .want [0-9]+., digest mismatch true\n"));

  // Node 0 dies, node 1 stands for no election, and a new member needs the image.
  std::atomic<NodeId> served_by = 9;
  group.network().set_image_hook([&](NodeId serving_node, Bytes&) {
    served_by = serving_node;
    return Outcome<>();
  });
  group.make_leader(2);
  group.cut_power(0);
  group.start(1, {.campaigns = false});
  group.start(3, options);
  group.change(ChangeKind::kAddLearner, 3);
  EXPECT_THAT(group.converge(), Contains("new"));
  EXPECT_EQ(served_by, 2);
}

TEST(GroupSnapshot, AnImageThatIsHereAlreadyIsNotFetchedAndOlderOnesGo) {
  TestGroup group;
  leave_learner_behind(group);
  ASSERT_OK(group[1].node().compact());
  const std::string id = must(group[0].snapshots().list()).at(0);
  auto writer = must(raft::FetchWriter::create(group[1].snapshots(), id));
  ASSERT_OK(
      group[0].snapshots().read_into(id, [&](ByteView piece) { return writer.append(piece); }));
  ASSERT_OK(writer.finish());

  group.network().set_image_hook([](NodeId, Bytes&) { return fail(raft::Failure{"not again"}); });
  group.network().heal();
  EXPECT_THAT(group.converge(), ElementsAre("old", "new"));
  EXPECT_THAT(must(group[1].snapshots().list()), ElementsAre(id));
}

TEST(GroupSnapshot, ALogThatWasStartedAnewGetsAnImageAtOnce) {
  TestGroup group;
  group.start(0, kLoneVoter);
  group.write("a");
  group.stop(0);
  ASSERT_OK(group.disk(0).rename("/node/raft", "/node/lost"));
  group.start(0, kLoneVoter);
  ASSERT_TRUE(eventually([&] { return must(group[0].node().status()).image_bytes > 0; }));

  // So the store is not the only copy, neither for this member nor for others.
  group.stop(0);
  ASSERT_OK(group.disk(0).rename("/node/data", "/node/lost-too"));
  for (const NodeId id : {0, 1}) group.start(id, kLoneVoter);
  group.change(ChangeKind::kAddLearner, 1);
  group.write("b");
  EXPECT_THAT(group.converge(), ElementsAre("a", "b"));
}

TEST(GroupSnapshot, ALeaderAnswersWritesWhileItsImageIsWritten) {
  TestGroup group;
  group.start_all({.peers = {0, 1, 2}, .election_ticks = 100'000, .lease_ticks = 0});
  ASSERT_OK(group[0].node().campaign());
  const raft::Index before = group.write("before");

  std::atomic<bool> held = true;
  std::atomic<bool> writing = false;
  group.disk(0).before_each([&](const FileOperation& operation) {
    if (!operation.path.contains("snapshots/")) return;
    writing = true;
    held.wait(true);
  });
  raft::Awaited<raft::Index> compacted;
  group[0].node().inbox().post(raft::msg::Compact{compacted.reply()});
  EXPECT_TRUE(eventually([&] { return writing.load(); }));
  EXPECT_OK(group[0].write("meanwhile"));

  held = false;
  held.notify_all();
  EXPECT_EQ(must(compacted.wait()), before);
  EXPECT_THAT(group.converge(), ElementsAre("before", "meanwhile"));
  group.stop(0);
}

// Puts rows beside the commands, so that an import takes more than one commit.
void add_ballast(const storage::Store& store, uint64_t rows) {
  rivize::Txn txn = store.begin();
  for (uint64_t row = 0; row < rows; ++row) {
    must(txn.put(store[storage::Cf::kGEdge], storage::Key::of(kTestShard, row), "ballast"));
  }
  must(txn.commit());
}

TEST(GroupSnapshot, AMemberComesBackFromACrashAfterAnyOperationOfAnInstall) {
  Mutex mutex;
  std::vector<std::unique_ptr<FaultFileSystem>> crashed;
  TestGroup group;
  leave_learner_behind(group);
  group.write("newest");

  FaultFileSystem& disk = group.disk(1);
  disk.after_each([&](const FileOperation& operation) {
    if (!operation.changes_disk()) return;
    MutexLock lock(mutex);
    crashed.push_back(disk.copy_after_kill());
    crashed.push_back(disk.copy_after_power_cut(PowerLoss::kEverything));
    crashed.push_back(disk.copy_after_power_cut(PowerLoss::kSomeOfEach));
  });
  group.network().heal();
  group.converge();
  disk.after_each(nullptr);
  group.stop(1);

  ASSERT_GT(crashed.size(), 20);
  for (auto& after : crashed) {
    group.start(1, kLoneVoter, std::move(after));
    ASSERT_THAT(group.converge(), ElementsAre("old", "new", "newest"));
  }
}

// Runs both members until the learner has caught up.
CHILD_MAIN(voter_and_learner) {
  raft::MemoryNetwork network;
  network.set_image_hook([](NodeId, Bytes&) {
    report_line("fetching");
    return Outcome<>();
  });
  const Replica voter(network, 0, FileSystem::real(), args[0], kLoneVoter);
  const Replica learner(network, 1, FileSystem::real(), args[1], kLoneVoter);
  ASSERT_TRUE(eventually([&] { return learner.node().read_index(20ms).has_value(); }));
  EXPECT_EQ(must(storage::export_shard(learner.store(), kTestShard)),
            must(storage::export_shard(voter.store(), kTestShard)));
  report_line("caught up");
}

TEST(GroupSnapshot, AProcessKilledWhileItInstallsASnapshotComesBackByItself) {
  const TempDir dir;
  {
    raft::MemoryNetwork network;
    const Replica voter(network, 0, FileSystem::real(), dir / "voter", kLoneVoter);
    ASSERT_TRUE(eventually([&] { return voter.write("a").has_value(); }));
    add_ballast(voter.store(), 5 * storage::kSnapshotBatchRows);
    ASSERT_OK(voter.node().propose_conf_change({ChangeKind::kAddLearner, 1}));
    ASSERT_OK(voter.node().compact());
  }
  Random random(test_seed());
  for (const uint64_t within_us : {2'000, 10'000, 30'000, 80'000}) {
    const std::vector<std::string> dirs = {dir / "voter", dir / std::to_string(within_us)};
    ChildProcess victim = ChildProcess::call("voter_and_learner", dirs);
    ASSERT_EQ(victim.read_line(), "fetching");
    std::this_thread::sleep_for(random.below(within_us) * 1us);
    victim.kill();

    ChildProcess survivor = ChildProcess::call("voter_and_learner", dirs);
    EXPECT_THAT(survivor.read_to_end(), HasSubstr("caught up\n"));
    EXPECT_EQ(survivor.wait(), 0);
  }
}

}  // namespace
}  // namespace kelbrant::exec
