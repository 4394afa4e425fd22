#include "exec/replica/embedded_node.h"

#include <atomic>
#include <filesystem>
#include <limits>
#include <thread>

#include "base/testing/child_process.h"
#include "base/testing/fault_file_system.h"
#include "exec/replica/testing/commands.h"
#include "raft/dod_storage.h"
#include "storage/key.h"
#include "storage/testing/test_store.h"
#include "wire/pb/meta.h"

namespace kelbrant::exec {
namespace {

using storage::Cf;
using testing::ElementsAre;

// A process's only shard.
struct Shard {
  explicit Shard(const std::string& dir, FileSystem& files = FileSystem::real(),
                 ApplyBatch apply_batch = count_command)
      : store(must(storage::Store::open(dir + "/data", storage::test_store_options(files)))),
        node(must(EmbeddedRaftNode::open_single_voter(
            store, dir + "/raft", kTestShard, std::make_shared<TestMachine>(std::move(apply_batch)),
            files))) {}

  auto apply(const pb::EffectsBatch& batch) const { return exec::apply(*node->group(), batch); }
  raft::Index write(std::string text) const {
    return must(apply(command(std::move(text)))).applied_index;
  }

  std::shared_ptr<storage::Store> store;
  std::unique_ptr<EmbeddedRaftNode> node;
};

CHILD_MAIN(write_once) {
  const Shard shard(args[0]);
  report_line(std::to_string(shard.write("first")));
  while (true) std::this_thread::sleep_for(std::chrono::hours(1));
}

TEST(EmbeddedNode, GoesOnInANewTermAfterAKill) {
  const TempDir dir;
  ChildProcess child = ChildProcess::call("write_once", {dir.path()});
  EXPECT_EQ(child.read_line(), "2");
  EXPECT_EQ(child.kill(), 137);

  const Shard shard(dir.path());
  EXPECT_TRUE(shard.node->group()->is_leader());
  EXPECT_EQ(shard.write("second"), 4);
  EXPECT_EQ(shard.node->group()->committed(), 4);
  EXPECT_EQ(shard.node->group()->applied(), 4);
  EXPECT_EQ(must(shard.store->begin().find((*shard.store)[Cf::kSMeta], hex_bytes("00000003 05"))),
            hex_bytes("08 02 18 04"));
  EXPECT_THAT(stored_commands(*shard.store), ElementsAre("first", "second"));
}

CHILD_MAIN(write_forever) {
  const Shard shard(args[0]);
  std::vector<std::jthread> writers;
  for (int writer = 0; writer < 4; ++writer) {
    writers.emplace_back([&, writer] {
      for (int i = 0;; ++i) {
        const std::string text = fmt::format("{}-{}-{}", args[1], writer, i);
        shard.write(text);
        report_line(text);
      }
    });
  }
}

TEST(EmbeddedNode, KilledAgainAndAgainItAppliesEachCommandOfItsLogOnce) {
  const TempDir dir;
  Random random(test_seed());
  std::vector<std::string> answered;
  for (int round = 0; round < 12; ++round) {
    ChildProcess child = ChildProcess::call("write_forever", {dir.path(), std::to_string(round)});
    // Every third dies while it starts.
    if (round % 3 == 2) {
      std::this_thread::sleep_for(std::chrono::microseconds(random.below(30'000)));
    } else {
      for (auto n = random.between(1, 40); n > 0; --n)
        answered.push_back(child.read_line().value());
    }
    ASSERT_EQ(child.kill(), 137);
    while (auto line = child.read_line()) answered.push_back(*line);
  }

  Shard shard(dir.path());
  shard.node.reset();
  const auto log =
      must(raft::DodStorage::open(must(raft::RaftStore::open(dir / "raft")), kTestShard));
  const auto entries =
      must(log->entries(1, must(log->last_index()) + 1, std::numeric_limits<uint64_t>::max()));
  EXPECT_EQ(counted_commands(*shard.store),
            std::ranges::count_if(entries, [](auto& entry) { return !entry.command().empty(); }));
  const std::vector<std::string> stored = stored_commands(*shard.store);
  for (const std::string& text : answered) ASSERT_EQ(std::ranges::count(stored, text), 1) << text;
}

TEST(EmbeddedNode, APowerCutAfterAnyOperationLosesNoAnsweredWrite) {
  struct Cut {
    std::unique_ptr<FaultFileSystem> disk;
    size_t answered;
  };
  FaultFileSystem disk(test_seed());
  std::atomic<size_t> answered = 0;
  Mutex mutex;
  std::vector<Cut> cuts;
  std::vector<std::string> written;
  // Creating the families of a shard store is not under test.
  must(storage::Store::open("/data", storage::test_store_options(disk)));
  disk.after_each([&](const FileOperation& operation) {
    if (!operation.changes_disk()) return;
    MutexLock lock(mutex);
    const size_t promised = answered;
    cuts.push_back({disk.copy_after_power_cut(static_cast<PowerLoss>(cuts.size() % 3)), promised});
  });
  {
    const Shard shard("", disk);
    for (int i = 0; i < 9; ++i) {
      shard.write(written.emplace_back(std::to_string(i)));
      ++answered;
      if (i % 4 == 3) {
        ASSERT_OK(shard.node->group()->compact());
      }
    }
  }
  disk.after_each(nullptr);

  for (const Cut& cut : cuts) {
    const Shard shard("", *cut.disk);
    const std::vector<std::string> stored = stored_commands(*shard.store);
    ASSERT_GE(stored.size(), cut.answered);
    ASSERT_TRUE(std::equal(stored.begin(), stored.end(), written.begin()));
    shard.write("more");
    ASSERT_EQ(counted_commands(*shard.store), stored.size() + 1);
  }
}

TEST(EmbeddedNode, WithoutItsRaftDirectoryItGoesOnBehindTheMarker) {
  const TempDir dir;
  {
    const Shard shard(dir.path());
    while (shard.write("old") < 100) {
    }
  }
  std::filesystem::remove_all(dir / "raft");
  EXPECT_EQ(Shard(dir.path()).write("new"), 102);

  const Shard shard(dir.path());
  EXPECT_EQ(stored_commands(*shard.store).back(), "new");
  EXPECT_EQ(counted_commands(*shard.store), 100);
}

TEST(EmbeddedNode, ARestartAfterCompactionKeepsTheNodeLocalRows) {
  FaultFileSystem disk(test_seed());
  const storage::Key key = storage::Key::of(kTestShard, uint64_t{1});
  Shard("", disk).write("a");
  {
    // The newest entry is the empty one of a new term, which does not advance the applied marker.
    const Shard shard("", disk);
    rivize::Txn txn = shard.store->begin();
    ASSERT_OK(txn.put((*shard.store)[Cf::kStats], key, "learned"));
    ASSERT_OK(txn.commit());
    EXPECT_EQ(must(shard.node->group()->compact()), 3);
    EXPECT_OK(disk.stat("/raft/snapshots/3-3-2"));
  }
  const Shard shard("", disk);
  EXPECT_TRUE(must(shard.store->begin().find((*shard.store)[Cf::kStats], key)));
}

TEST(EmbeddedNode, TellsItsWritersWhatWentWrong) {
  FaultFileSystem disk(test_seed());
  Shard shard("", disk, [](auto&&...) { return fail(graph::shard_mismatch(3, 5)); });
  EXPECT_EQ(error_text(shard.apply(command("a"))),
            "committed effects batch rejected: batch routed to wrong shard");
  EXPECT_EQ(must(shard.apply({})).applied_index, 3);

  EXPECT_EQ(error_text(shard.node->group()->propose_meta({})),
            "proposal rejected before raft: Meta command cannot target a non-meta group");
  using enum pb::WriteOrigin;
  const std::tuple<pb::WriteOrigin, pb::WriteOrigin, std::string> others[] = {
      {kNormal, kPackInstall, "ordinary data proposal rejects privileged write origin"},
      {kPackInstall, kNormal, "pack install proposal requires WRITE_ORIGIN_PACK_INSTALL"},
      {kPackCleanup, kPackInstall, "pack cleanup proposal requires WRITE_ORIGIN_PACK_CLEANUP"}};
  for (const auto& [writer, batch, why] : others) {
    raft::Awaited<raft::Applied> answer;
    shard.node->group()->propose_data({.write_origin = batch}, answer.reply(), writer);
    EXPECT_EQ(error_text(answer.wait()), "proposal rejected before raft: " + why);
  }
  EXPECT_EQ(shard.node->group()->committed(), 3);

  EXPECT_THAT(
      error_text(EmbeddedRaftNode::open_single_voter(
          shard.store, "/raft", kTestShard, std::make_shared<TestMachine>(count_command), disk)),
      testing::StartsWith("raft storage: open dod raft store: "));

  const auto group = shard.node->group();
  shard.node.reset();
  EXPECT_EQ(error_text(apply(*group, command("a"))), "raft consensus failed: raft driver stopped");
}

}  // namespace
}  // namespace kelbrant::exec
