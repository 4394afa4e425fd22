// One member with a state machine in memory. Whole groups over real shard stores are tested in
// exec/replica.

#include "raft/raft_node.h"

#include <atomic>
#include <deque>
#include <string>
#include <thread>

#include <pthread.h>

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "raft/dod_storage.h"
#include "wire/codec.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;
using core::ChangeKind;
using testing::ElementsAre;
using testing::HasSubstr;

// The simulated disk of the state machine, which outlives the member.
struct Notebook {
  LogId marker;
  ConfState conf;     // in force there
  std::string text;   // all commands, in order
  std::string calls;  // 'a' for apply, 'b' for the end of a batch, 'r' for a restore
  std::atomic<bool> held = false;
  std::atomic<bool> waiting = false;
  bool restore_fails = false;

  void release() {
    held = false;
    held.notify_all();
  }
};

Bytes notebook_image(LogId marker, const std::string& text) {
  Bytes image;
  append_le(image, marker.index);
  append_le(image, marker.term);
  return image + text;
}

class NotebookApplier final : public RaftApplier {
 public:
  NotebookApplier(Notebook& notes, FileSystem& files) : notes_(notes), files_(files) {}

  bool is_meta_group() const override { return true; }
  Outcome<SnapshotMeta> durable_marker() override {
    return SnapshotMeta{notes_.conf, notes_.marker.index, notes_.marker.term};
  }

  Outcome<Bytes> apply(const Entry& entry) override {
    notes_.waiting = notes_.held.load();
    notes_.held.wait(true);
    if (entry.command() == "poison") return fail(Failure{"cannot apply"});
    notes_.calls += 'a';
    notes_.text += entry.command();
    notes_.marker = {entry.index, entry.term};
    return "did " + Bytes(entry.command());
  }

  Outcome<> on_applied_batch() override {
    notes_.calls += 'b';
    return {};
  }

  Outcome<> advance_marker(const SnapshotMeta& to) override {
    notes_.marker = {to.index, to.term};
    notes_.conf = to.conf;
    return {};
  }

  Outcome<WriteImage> open_snapshot() override {
    return [this, image = notebook_image(notes_.marker, notes_.text)](
               const std::string& path) -> Outcome<> {
      const auto file = TRY(in_context("open image", files_.open(path, OpenMode::kReplace)));
      return in_context("write image", file->write_at(0, image));
    };
  }

  Outcome<> restore_from_file(const std::string& path) override {
    const Bytes image = TRY(in_context("read image", files_.read_file(path, 1 << 20)));
    notes_.calls += 'r';
    notes_.marker = {};
    if (notes_.restore_fails) return fail(Failure{"cannot restore"});
    notes_.marker = {load_le<Index>(image.data()), load_le<Term>(image.data() + 8)};
    notes_.text = image.substr(16);
    return {};
  }

 private:
  Notebook& notes_;
  FileSystem& files_;
};

// Plays node 1 as the leader for reads: it answers each with index 1.
class ReadsAtOne final : public MessageSink {
 public:
  explicit ReadsAtOne(Inbox reader) : reader_(std::move(reader)) {}

  void send(core::Message message) override {
    if (message.type != core::MessageType::kReadIndex) return;
    reader_.step({.type = core::MessageType::kReadIndexReply,
                  .from = 1,
                  .term = message.term,
                  .index = 1,
                  .context = message.context});
  }

 private:
  const Inbox reader_;
};

Entry command(LogId id, Bytes data) {
  return {.term = id.term, .index = id.index, .data = std::make_shared<const Bytes>(data)};
}

class RaftNodeTest : public testing::Test {
 protected:
  ~RaftNodeTest() override { notes_.release(); }

  // No election timeout ever passes.
  Result<> start(std::vector<NodeId> peers = {0}) {
    stop();
    notes_.calls.clear();
    GroupParts parts{.node = 0,
                     .group = 3,
                     .peers = std::move(peers),
                     .store = store_,
                     .snapshots = snapshots_,
                     .applier = std::make_unique<NotebookApplier>(notes_, disk_),
                     .remember_members = remember_members_,
                     .config = {.election_min_ticks = 100'000, .election_max_ticks = 100'001},
                     .max_message_bytes = 1000};
    parts.sink = std::make_shared<ReadsAtOne>(parts.mailbox.inbox());
    node_ = TRY(RaftNode::spawn(std::move(parts)));
    return {};
  }

  void lead() {
    must(start());
    must(node_->campaign());
    ASSERT_TRUE(eventually([&] { return node_->is_leader(); }));
    must(node_->read_index(30s));
    ASSERT_TRUE(eventually([&] { return node_->applied() == status().last_log; }));
  }

  void stop() { node_.reset(); }
  Status status() { return must(node_->status()); }

  Awaited<Applied> propose(Bytes command) {
    Awaited<Applied> answer;
    node_->inbox().post(msg::Propose{std::move(command), answer.reply()});
    return answer;
  }

  // Stops the apply thread inside a command.
  Awaited<Applied> hold() {
    notes_.held = true;
    Awaited<Applied> answer = propose("h");
    EXPECT_TRUE(eventually([&] { return notes_.waiting.load(); }));
    return answer;
  }

  void await_commit(Index index) {
    ASSERT_TRUE(eventually([&] { return node_->committed() >= index; }));
  }

  // An append from node 1, which leads the term of the last entry.
  void receive(LogId previous, std::vector<Entry> entries, Index commit) {
    node_->inbox().step({.type = core::MessageType::kAppend,
                         .from = 1,
                         .to = 0,
                         .term = entries.back().term,
                         .index = previous.index,
                         .log_term = previous.term,
                         .commit = commit,
                         .entries = std::move(entries)});
  }

  SnapshotDescriptor stage(LogId last, const std::string& text) {
    const std::string id = SnapshotStore::id_for(3, last);
    FetchWriter writer = must(FetchWriter::create(*snapshots_, id));
    must(writer.append(notebook_image(last, text)));
    return {id, 3, last, must(writer.finish())};
  }

  void receive_snapshot(LogId last, Bytes descriptor) {
    const core::Snapshot snapshot{{{.voters = {1}}, last.index, last.term}, std::move(descriptor)};
    node_->inbox().step({.type = core::MessageType::kSnapshot,
                         .from = 1,
                         .term = last.term,
                         .snapshot = std::make_shared<const core::Snapshot>(snapshot)});
  }

  // A follower that is still applying entry 1 when a snapshot at entry 5 replaces its log.
  void overtake_by_snapshot() {
    must(start({1}));
    notes_.held = true;
    receive({}, {command({1, 1}, "a")}, 1);
    ASSERT_TRUE(eventually([&] { return notes_.waiting.load(); }));
    receive_snapshot({5, 1}, wire::encode(stage({5, 1}, "abcde").to_proto(1)));
    await_commit(5);
  }

  FaultFileSystem disk_{test_seed()};
  std::shared_ptr<RaftStore> store_ =
      must(RaftStore::open("/raft", disk_, rivize::SyncMode::kFull));
  std::shared_ptr<SnapshotStore> snapshots_ = must(SnapshotStore::open("/raft/snapshots", disk_));
  Notebook notes_;
  std::function<Outcome<>(const ConfState&)> remember_members_;
  std::shared_ptr<RaftNode> node_;
};

Entry change(LogId id, DodConfChange one) {
  return {.term = id.term,
          .index = id.index,
          .change = std::make_shared<const core::ConfChange>(core::ConfChange{{one}})};
}

TEST_F(RaftNodeTest, RefusesUntilItLeadsAndAfterItStopped) {
  ASSERT_OK(start());
  EXPECT_EQ(node_->shared_status().leader_id(), std::nullopt);
  EXPECT_EQ(error_text(propose("a").wait()), "not leader");
  EXPECT_EQ(error_text(node_->propose_conf_change({ChangeKind::kAddLearner, 1})), "not leader");
  EXPECT_EQ(error_text(node_->read_index(20ms)), "linearizable read-index barrier timed out");
  EXPECT_EQ(must(node_->compact()), 0);

  lead();
  EXPECT_EQ(node_->shared_status().leader_id(), 0);
  const Applied applied = must(propose("a").wait());
  EXPECT_EQ(std::tie(applied.reply, applied.index, applied.term), std::tuple("did a", 2, 1));
  EXPECT_EQ(node_->applied(), 2);
  EXPECT_EQ(must(propose("").wait()).reply, "");
  const pb::MetaCommand meta = pb::MetaCommand::bump_epoch({});
  EXPECT_EQ(must(node_->propose_meta(meta)).reply, "did " + wire::encode(meta));
  EXPECT_OK(node_->transfer_leader(9));

  node_->stop_and_join();
  node_->stop_and_join();
  EXPECT_FALSE(node_->is_leader());
  EXPECT_EQ(node_->committed(), 4);
  EXPECT_EQ(error_text(propose("b").wait()), "raft driver stopped");
  EXPECT_EQ(error_text(node_->inbox().send(msg::Stop{})), "raft driver stopped");
  EXPECT_EQ(notes_.calls, "abab");
}

TEST_F(RaftNodeTest, TheMetaGroupTakesNoBatches) {
  lead();
  using enum pb::WriteOrigin;
  const std::pair<pb::WriteOrigin, std::string> cases[] = {
      {kNormal, "Effects"}, {kPackInstall, "Pack install"}, {kPackCleanup, "Pack cleanup"}};
  for (const auto& [origin, name] : cases) {
    Awaited<Applied> answer;
    node_->propose_data({.write_origin = origin}, answer.reply(), origin);
    EXPECT_EQ(error_text(answer.wait()),
              "proposal rejected before raft: " + name + " command cannot target a non-data group");
  }
}

TEST_F(RaftNodeTest, ASlowStateMachineHoldsUpOnlyTheAnswers) {
  lead();
  std::deque<Awaited<Applied>> answers = {hold()};
  std::string expected = "h";
  // One batch each: more than the apply thread is given at a time.
  for (char letter = 'a'; letter <= 'z'; ++letter) {
    answers.push_back(propose(Bytes(1, letter)));
    expected += letter;
    await_commit(1 + answers.size());
  }
  Awaited<Index> read;
  Awaited<Index> compacted;
  node_->inbox().post(msg::ReadIndex{Instant::max(), Reader::kAnyMember, read.reply()});
  node_->inbox().post(msg::Compact{compacted.reply()});
  EXPECT_FALSE(read.arrives_within(30ms));
  EXPECT_EQ(status().applied, 1);

  notes_.release();
  for (size_t i = 0; i < answers.size(); ++i) {
    EXPECT_EQ(must(answers[i].wait()).reply, "did " + expected.substr(i, 1));
  }
  EXPECT_EQ(must(read.wait()), 28);
  EXPECT_EQ(must(compacted.wait()), 28);
  EXPECT_EQ(notes_.text, expected);
}

TEST_F(RaftNodeTest, ADeposedLeaderAnswersWhatIsCommitted) {
  lead();
  std::deque<Awaited<Applied>> answers = {hold()};
  // One batch each: more than the apply thread is given at a time.
  for (int i = 0; i < 20; ++i) {
    answers.push_back(propose("a"));
    await_commit(1 + answers.size());
  }
  node_->inbox().step(
      {.type = core::MessageType::kVoteReply, .from = 1, .term = 99, .reject = true});
  ASSERT_TRUE(eventually([&] { return !node_->is_leader(); }));
  notes_.release();
  for (auto& answer : answers) EXPECT_OK(answer.wait());
}

TEST_F(RaftNodeTest, SaysWhereItStandsAndWhatIsSlow) {
  testing::internal::CaptureStderr();
  lead();
  const Instant heartbeat_line_due = std::chrono::steady_clock::now() + 5s + kTickInterval;
  disk_.before_each([](const FileOperation& operation) {
    if (operation.kind == FileOp::kSync) std::this_thread::sleep_for(500ms);
  });
  Awaited<Applied> held = hold();
  disk_.before_each(nullptr);
  std::this_thread::sleep_until(heartbeat_line_due);
  // The driver first answers the messages that it has, and then ticks, which prints the line.
  for (int i = 0; i < 2; ++i) EXPECT_OK(node_->status());
  notes_.release();
  stop();

  const std::string printed = testing::internal::GetCapturedStderr();
  for (const char* line : {
           "driver.run ENTER",
           "HEARTBEAT: role=Leader leader_id=0 term=1 voters=.0. applied=1 committed=2 "
           "ready_passes=[0-9]+ persisted_entries=2",
           "SLOW on_ready pass: total=[0-9]+ms send=[0-9]+ms snapshot=[0-9]+ms append=[0-9]{3,}ms "
           "hardstate=[0-9]+ms .apply is async and not in this pass; backlog=0 batches, "
           "dispatched=2 "
           "confirmed=1.",
           "apply: batch of 1 entries took [0-9]{4,}ms .up_to=2. — slow state-machine apply .off "
           "the driver thread; heartbeats unaffected.",
       }) {
    EXPECT_THAT(printed, testing::ContainsRegex(fmt::format("raft group 3 node 0 {}\n", line)));
  }
}

TEST_F(RaftNodeTest, OneSyncAWriteAndNoneForTheCommitIndex) {
  lead();
  const uint64_t before = store_->wal_sync_count();
  for (int i = 0; i < 20; ++i) ASSERT_OK(propose("a").wait());
  stop();
  EXPECT_EQ(store_->wal_sync_count() - before, 20);
  EXPECT_EQ(must(DodStorage::open(store_, 3))->hard_state().commit, 20);
}

TEST_F(RaftNodeTest, OneMembershipChangeAtATime) {
  lead();
  Awaited<Applied> held = hold();
  Awaited<ConfState> first;
  node_->inbox().post(msg::ConfChange{{ChangeKind::kAddLearner, 1}, first.reply()});
  await_commit(3);
  EXPECT_EQ(error_text(node_->propose_conf_change({ChangeKind::kAddLearner, 2})),
            "a configuration change is already in flight");
  EXPECT_TRUE(must(node_->conf_state()).learners.empty());

  notes_.release();
  EXPECT_EQ(must(first.wait()), (ConfState{.voters = {0}, .learners = {1}, .index = 3, .term = 1}));
  EXPECT_THAT(error_text(node_->propose_conf_change({ChangeKind::kRemove, 0})),
              testing::StartsWith("raft: "));

  ASSERT_OK(start({0, 5, 6}));
  EXPECT_EQ(must(node_->conf_state()),
            (ConfState{.voters = {0}, .learners = {1}, .index = 3, .term = 1}));
}

TEST_F(RaftNodeTest, NothingBehindAChangeIsAppliedUnlessItsConfigurationIsStored) {
  lead();
  Awaited<Applied> held = hold();
  Awaited<ConfState> changed;
  node_->inbox().post(msg::ConfChange{{ChangeKind::kAddLearner, 1}, changed.reply()});
  Awaited<Applied> behind = propose("b");
  await_commit(4);

  disk_.fail_always(FaultFileSystem::on(FileOp::kSync));
  notes_.release();
  EXPECT_EQ(error_text(changed.wait()), "raft driver stopped");
  EXPECT_EQ(error_text(behind.wait()), "raft driver stopped");
  stop();
  EXPECT_EQ(notes_.text, "h");
}

// The log has the new configuration by then, and the state machine's store not yet.
TEST_F(RaftNodeTest, AKillWhileAConfigurationIsStoredLosesNothing) {
  lead();
  ASSERT_OK(propose("a").wait());
  const auto before = std::tuple(notes_.marker, notes_.conf);
  const ConfState changed = must(node_->propose_conf_change({ChangeKind::kAddLearner, 1}));
  stop();
  std::tie(notes_.marker, notes_.conf) = before;

  lead();
  EXPECT_EQ(must(node_->conf_state()), changed);
  ASSERT_OK(propose("b").wait());
  EXPECT_EQ(notes_.conf, changed);
  EXPECT_EQ(notes_.text, "ab");
}

TEST_F(RaftNodeTest, AFailedLogWriteIsNeverAnsweredWithSuccess) {
  lead();
  disk_.fail_always(FaultFileSystem::on(FileOp::kSync));
  EXPECT_EQ(error_text(propose("a").wait()), "raft driver stopped");
  EXPECT_FALSE(node_->is_leader());
  EXPECT_EQ(node_->shared_status().leader_id(), std::nullopt);
  stop();
  EXPECT_EQ(notes_.text, "");
}

TEST_F(RaftNodeTest, AFailedApplyAnswersEveryoneAndEndsTheLeadership) {
  lead();
  Awaited<Applied> held = hold();
  Awaited<Applied> poison = propose("poison");
  Awaited<Applied> behind = propose("b");
  Awaited<Index> compacted;
  await_commit(4);
  node_->inbox().post(msg::Compact{compacted.reply()});

  notes_.release();
  EXPECT_OK(held.wait());
  EXPECT_EQ(error_text(poison.wait()), "raft: cannot apply");
  EXPECT_EQ(error_text(behind.wait()), "raft: cannot apply");
  EXPECT_THAT(error_text(compacted.wait()), HasSubstr("apply thread gone"));
  ASSERT_OK(node_->campaign());
  EXPECT_EQ(error_text(propose("c").wait()), "not leader");
  EXPECT_EQ(notes_.text, "h");
}

TEST_F(RaftNodeTest, NoMemberTakesACommandThatFitsNoMessage) {
  lead();
  EXPECT_EQ(error_text(propose(Bytes(990, 'x')).wait()),
            "proposal rejected before raft: command of 990 bytes exceeds the raft message limit");
  EXPECT_OK(propose(Bytes(800, 'x')).wait());
}

TEST_F(RaftNodeTest, ARunIsProposedInItsTermAndUpToTheFirstRefusal) {
  lead();
  ASSERT_OK(node_->propose_conf_change({ChangeKind::kAddLearner, 1}));
  const auto propose_run = [&](Term term, std::vector<Bytes> commands) {
    std::vector<Awaited<Applied>> answers(commands.size());
    msg::ProposeRun run{.term = term};
    for (size_t i = 0; i < commands.size(); ++i) {
      run.commands.push_back({std::move(commands[i]), answers[i].reply()});
    }
    node_->inbox().post(std::move(run));
    std::vector<std::string> errors;
    for (auto& answer : answers) errors.push_back(error_text(answer.wait()));
    return errors;
  };
  const Term term = status().term;
  EXPECT_THAT(propose_run(term + 1, {"a", "b"}), ElementsAre("not leader", "not leader"));
  EXPECT_THAT(propose_run(term, {"c", "d", Bytes(990, 'x'), "e"}),
              ElementsAre(kNoError, kNoError, HasSubstr("990 bytes"), HasSubstr("990 bytes")));
  EXPECT_OK(propose("f").wait());
  EXPECT_EQ(notes_.text, "cdf");
}

TEST_F(RaftNodeTest, AFollowerSkipsImpossibleChanges) {
  ASSERT_OK(start({1}));
  testing::internal::CaptureStderr();
  receive({},
          {change({1, 1}, {ChangeKind::kRemove, 1}), change({2, 1}, {ChangeKind::kAddLearner, 0}),
           command({3, 1}, "a")},
          3);
  EXPECT_TRUE(eventually([&] { return node_->applied() == 3; }));
  EXPECT_EQ(must(node_->conf_state()),
            (ConfState{.voters = {1}, .learners = {0}, .index = 2, .term = 1}));
  stop();
  const std::string printed = testing::internal::GetCapturedStderr();
  EXPECT_THAT(printed,
              HasSubstr("raft group 3 node 0: role=Follower leader_id=1 term=1 voters=[1]"));
  EXPECT_THAT(printed, HasSubstr("raft group 3 node 0: FATAL conf-change apply at index 1: "));
}

TEST_F(RaftNodeTest, AFollowerHasCaughtUpOnlyOnceItsLeaderKnowsWhatIsCommitted) {
  ASSERT_OK(start({0, 1}));
  receive({}, {command({1, 1}, "a")}, 1);
  ASSERT_TRUE(eventually([&] { return node_->applied() == 1; }));
  // The leader of term 2 has entry 2, too, and nobody has told it yet that this is committed.
  node_->inbox().step({.type = core::MessageType::kHeartbeat,
                       .from = 1,
                       .term = 2,
                       .index = 1,
                       .log_term = 1,
                       .commit = 1});
  EXPECT_EQ(status().term, 2);
  EXPECT_FALSE(status().has_caught_up);

  receive({1, 1}, {command({2, 1}, "b"), {.term = 2, .index = 3}}, 3);
  EXPECT_TRUE(eventually([&] { return status().has_caught_up; }));
}

TEST_F(RaftNodeTest, ARestartAppliesOnlyWhatIsBeyondTheMarker) {
  lead();
  for (const char* text : {"a", "b", "c"}) ASSERT_OK(propose(text).wait());
  stop();
  notes_.marker = {3, 1};
  notes_.text = "ab";

  lead();
  EXPECT_EQ(notes_.text, "abc");
  EXPECT_EQ(notes_.calls, "bab");
}

TEST_F(RaftNodeTest, AMemberAloneGoesOnWithoutItsLog) {
  notes_.marker = {3, 1};
  notes_.conf = {.voters = {0}, .learners = {4}, .index = 2};
  notes_.text = "ab";
  ASSERT_OK(start({0, 1, 2}));  // these are only the peers of a new group
  ASSERT_OK(node_->campaign());
  ASSERT_TRUE(eventually([&] { return node_->is_leader(); }));
  EXPECT_EQ(must(node_->conf_state()), notes_.conf);
  EXPECT_TRUE(must(node_->status()).is_member);
  ASSERT_OK(propose("c").wait());
  EXPECT_EQ(notes_.text, "abc");
}

// The leader had replaced entry 2, and the state machine had applied its successors, when the end
// of the log was lost.
TEST_F(RaftNodeTest, ALogThatDoesNotContinueTheStateStartsAnewBehindIt) {
  ASSERT_OK(start({0, 1, 2}));
  receive({}, {command({1, 1}, "a"), command({2, 1}, "never committed")}, 1);
  ASSERT_TRUE(eventually([&] { return node_->applied() == 1; }));
  ASSERT_OK(node_->status());
  stop();
  notes_.marker = {3, 2};
  notes_.text = "abc";

  ASSERT_OK(start());
  const Term next = status().term + 1;
  EXPECT_GT(next, 1'700'000'000) << "it could vote twice in a term";
  receive({3, 2}, {command({4, next}, "d")}, 4);
  ASSERT_TRUE(eventually([&] { return node_->applied() == 4; }));
  EXPECT_EQ(notes_.text, "abcd");
}

TEST_F(RaftNodeTest, RestoresAtTheStartOnlyIfTheMarkerIsBelowTheSnapshot) {
  lead();
  ASSERT_OK(propose("a").wait());
  EXPECT_EQ(must(node_->compact()), 2);
  lead();
  EXPECT_EQ(must(node_->compact()), 3);
  EXPECT_EQ(must(node_->compact()), 3);
  EXPECT_THAT(must(snapshots_->list()), ElementsAre("3-3-2"));
  lead();
  EXPECT_EQ(notes_.calls, "b");

  ASSERT_OK(propose("b").wait());
  stop();
  notes_.marker = {};
  notes_.text = "half an import";
  lead();
  EXPECT_EQ(notes_.calls, "rbab");
  EXPECT_EQ(notes_.text, "ab");
}

TEST_F(RaftNodeTest, DoesNotStartOnAStateThatItCannotRebuild) {
  lead();
  ASSERT_OK(propose("a").wait());
  ASSERT_OK(node_->compact());
  stop();
  notes_.marker = {};

  ASSERT_OK(must(disk_.open("/raft/snapshots/3-2-1", OpenMode::kUpdate))->write_at(16, "z"));
  EXPECT_EQ(
      error_text(start()),
      "raft: staged snapshot 3-2-1 for group 3 does not match its descriptor (17 bytes, want "
      "17). Restore a backup of the whole cluster, or let this node leave it and join under a "
      "new number.");
  ASSERT_OK(disk_.remove("/raft/snapshots/3-2-1"));
  EXPECT_THAT(error_text(start()), HasSubstr("staged snapshot 3-2-1 for group 3 is unreadable "
                                             "(snapshot \"3-2-1\" is not staged). The snapshot"));

  // Of a log that starts anew there is no image yet.
  notes_.marker = {50, 1};
  disk_.fail_always(FaultFileSystem::on(FileOp::kOpen, ".tmp"));
  ASSERT_OK(start());
  stop();
  disk_.stop_failing();
  notes_.marker = {2, 1};
  EXPECT_THAT(error_text(start()),
              HasSubstr("ends at entry 2, and its log begins behind entry 50"));

  // Others can send theirs.
  notes_.conf = {.voters = {0, 1}, .index = 60};
  ASSERT_OK(start());
  EXPECT_EQ(status().last_log, 2);
}

TEST_F(RaftNodeTest, AMemberThatHasLostAllFoundsNoNewGroup) {
  store_.reset();
  store_ = must(RaftStore::open("/raft", disk_, rivize::SyncMode::kFull, /*has_promised=*/true));
  EXPECT_THAT(error_text(start()), HasSubstr("the log and the state of group 3 are lost"));
  ASSERT_OK(start({0, 1})) << "it may be new here, and the other one must agree";
}

TEST_F(RaftNodeTest, FoundsNoGroupThatItCouldForget) {
  remember_members_ = [](const ConfState& conf) -> Outcome<> {
    if (conf.index == 0) return {};
    return fail(Failure{"the disk is full"});
  };
  ASSERT_OK(start());
  (void)node_->campaign();
  ASSERT_TRUE(eventually([&] { return node_->shared_status().has_stopped(); }));
  stop();
  EXPECT_EQ(must(must(DodStorage::open(store_, 3))->last_index()), 0);
}

// The power fails during the first write, of which the disk keeps the beginning.
TEST_F(RaftNodeTest, AFirstStartMayBeCutOffAnywhere) {
  ASSERT_OK(start());
  const std::string path = "/raft/unified-wal-0.log";
  const auto dead = disk_.copy_after_kill();
  const Bytes log = must(dead->read_file(path, 1 << 20));
  const size_t end = log.find_last_not_of('\0') + 1;
  for (size_t length = 0; length < end; ++length) {
    for (const bool has_promised : {false, true}) {
      const auto left = dead->copy_after_kill();
      must(left->replace_file(path, path + ".tmp", log.substr(0, length)));
      store_ = must(RaftStore::open("/raft", *left, rivize::SyncMode::kFull, has_promised));
      EXPECT_EQ(start().has_value(), !has_promised) << length;
      stop();
      store_.reset();
    }
  }
}

TEST_F(RaftNodeTest, AGroupThatGetsNoThreadFailsToStart) {
  pthread_attr_t attributes;
  size_t usual = 0;
  pthread_getattr_default_np(&attributes);
  pthread_attr_getstacksize(&attributes, &usual);
  const auto give_new_threads = [&](size_t stack_size) {
    pthread_attr_setstacksize(&attributes, stack_size);
    pthread_setattr_default_np(&attributes);
  };
  give_new_threads(size_t{1} << 60);
  EXPECT_THAT(error_text(start()), testing::StartsWith("raft: spawn apply thread: "));
  give_new_threads(usual);
  pthread_attr_destroy(&attributes);
  EXPECT_OK(start());
}

TEST_F(RaftNodeTest, AFailedImageLeavesTheLogAsItWas) {
  lead();
  ASSERT_OK(propose("a").wait());
  disk_.fail_once(FaultFileSystem::on(FileOp::kSync, ".tmp"));
  EXPECT_THAT(error_text(node_->compact()),
              testing::StartsWith("raft: stage snapshot: snapshot staging io: "));
  ASSERT_OK(propose("b").wait());
  stop();
  EXPECT_EQ(must(must(DodStorage::open(store_, 3))->first_index()), 1);
}

TEST_F(RaftNodeTest, FetchesNothingForADescriptorThatDoesNotFitItsSnapshot) {
  ASSERT_OK(start({0, 1}));
  const auto descriptor = [](std::string id, GroupId group, Index index) {
    return wire::encode(SnapshotDescriptor{std::move(id), group, {index, 2}, {}}.to_proto(1));
  };
  const std::pair<Bytes, std::string> cases[] = {
      {"\xff", "undecodable snapshot descriptor: "},
      {"", "snapshot descriptor has a malformed digest"},
      {descriptor("../node.key", 3, 120),
       "snapshot descriptor \"../node.key\" does not fit snapshot 3-120-2"},
      {descriptor("4-120-2", 4, 120), "does not fit"},
      {descriptor("3-120-2", 3, 119), "does not fit"},
  };
  for (const auto& [data, text] : cases) {
    testing::internal::CaptureStderr();
    receive_snapshot({120, 2}, data);
    EXPECT_EQ(status().last_log, 0);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(text));
  }
}

TEST_F(RaftNodeTest, NoReadIsAnsweredOverAStateThatIsBeingReplaced) {
  notes_.restore_fails = true;
  overtake_by_snapshot();
  Awaited<Index> read;
  node_->inbox().post(msg::ReadIndex{Instant::max(), Reader::kAnyMember, read.reply()});
  notes_.release();
  EXPECT_EQ(error_text(read.wait()), "raft driver stopped");
  EXPECT_FALSE(node_->read_index(1min));

  stop();
  notes_.restore_fails = false;
  ASSERT_OK(start());
  EXPECT_EQ(notes_.text, "abcde");
}

TEST_F(RaftNodeTest, AnImageIsNotCollectedBeforeItIsRecorded) {
  overtake_by_snapshot();
  stage({9, 1}, "left by a fetch that came to nothing");
  receive({5, 1}, {command({6, 1}, "f")}, 6);
  Awaited<Index> compacted;
  node_->inbox().post(msg::Compact{compacted.reply()});
  ASSERT_OK(node_->status());

  // The driver is busy from before the restore until the next image has its name.
  const auto has_image = [&] { return snapshots_->begin_read("3-6-1").has_value(); };
  node_->inbox().post(msg::GetStatus{[&](auto) {
    notes_.release();
    EXPECT_TRUE(eventually(has_image));
  }});
  EXPECT_EQ(must(compacted.wait()), 6);
  EXPECT_TRUE(has_image());
}

// Writers that sleep share their batches with ones that give up or never look. One that gets no
// answer hangs the test.
TEST_F(RaftNodeTest, AStopAmidWritersOfEveryKindAnswersEachWithTheTruth) {
  for (int life = 0; life < 10; ++life) {
    lead();
    std::atomic<int> answered = 0;
    const auto write_until_stopped = [&](int writer) {
      for (int i = 0;; ++i) {
        const std::string text = fmt::format("{}.{}.{} ", life, writer, i);
        Awaited<Applied> answer = propose(text);
        if (writer % 4 == 0) propose("");
        if (writer % 3 == 0 && !answer.arrives_within(i % 200 * 1us) && i % 2 == 0) continue;
        const Result<Applied> applied = answer.wait();
        if (!applied) return applied.error().message();
        EXPECT_EQ(applied->reply, "did " + text);
        ++answered;
      }
    };
    std::vector<Thread> writers;
    for (int writer = 0; writer < 16; ++writer) {
      writers.emplace_back(
          "writer", [&, writer] { EXPECT_EQ(write_until_stopped(writer), "raft driver stopped"); });
    }
    EXPECT_TRUE(eventually([&] { return answered >= 200; }));
    node_->stop_and_join();
  }
}

TEST_F(RaftNodeTest, TheLastHandleMayGoWithACallback) {
  for (const bool on_apply_thread : {false, true}) {
    lead();
    const Inbox& inbox = node_->inbox();  // it may go before the call returns
    auto last_handle = [node = std::move(node_)](auto) {};
    on_apply_thread ? inbox.post(msg::Propose{"a", std::move(last_handle)})
                    : inbox.post(msg::GetStatus{std::move(last_handle)});
    // The group releases the store last. Counting on a copy orders all that it did before what
    // follows.
    ASSERT_TRUE(eventually([&] { return std::shared_ptr(snapshots_).use_count() == 2; }));
  }
}

}  // namespace
}  // namespace kelbrant::raft
