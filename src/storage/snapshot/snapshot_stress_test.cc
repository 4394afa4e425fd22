// Snapshots while other things happen: writers, merges, kills and power cuts.

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <set>
#include <thread>
#include <vector>

#include "base/env.h"
#include "base/random.h"
#include "base/testing/child_process.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "storage/keys.h"
#include "storage/snapshot/snapshot.h"
#include "storage/testing/shard_image.h"
#include "storage/testing/test_store.h"

namespace kelbrant::storage {
namespace {

StoreOptions small_buffers(FileSystem& file_system) {
  StoreOptions options = test_store_options(file_system);
  options.write_buffer_bytes = 256 << 10;
  return options;
}

// A writer whose rows follow from the number of commits it has made, which one of them holds.
class Writer {
 public:
  using Change = FunctionRef<void(Cf, const Key&, std::optional<Bytes>)>;

  explicit Writer(uint8_t id) : id_(id), random_(id) {}

  Key counter_key() const { return Key::of(1u, id_); }

  void next_commit(Change change) {
    for (const Cf family : {Cf::kGNode, Cf::kTPost, Cf::kPackIndex}) {
      const Key key = Key::of(1u, id_, random_.below(200));
      Bytes value;
      for (int i = 0; i < 40; ++i) append_le(value, random_.next());
      change(family, key, random_.one_in(5) ? std::nullopt : std::optional(value));
    }
    change(Cf::kMState, counter_key(), std::to_string(++commits_));
  }

  void commit_to(const Store& store) {
    rivize::Txn txn = store.begin();
    next_commit([&](Cf family, const Key& key, std::optional<Bytes> value) {
      must(value ? txn.put(store[family], key, *value) : txn.remove(store[family], key));
    });
    must(txn.commit());
  }

  void replay(uint64_t commits, ShardRows& rows) {
    while (commits_ < commits) {
      next_commit([&](Cf family, const Key& key, std::optional<Bytes> value) {
        rows.erase({family, key.to_bytes()});
        if (value) rows[{family, key.to_bytes()}] = *value;
      });
    }
  }

 private:
  uint8_t id_;
  Random random_;
  uint64_t commits_ = 0;
};

TEST(SnapshotExport, IsTheStateAtItsBeginWhileThreadsWriteAndTablesMerge) {
  constexpr uint8_t kWriters = 8;
  using Counts = std::array<uint64_t, kWriters>;
  FaultFileSystem disk(test_seed());
  std::atomic<uint64_t> merged_tables = 0;
  disk.after_each([&](const FileOperation& operation) {
    if (operation.kind == FileOp::kRemove && operation.path.ends_with(".klog")) ++merged_tables;
  });
  const TestStore store(small_buffers(disk));

  std::atomic<bool> done = false;
  std::array<std::atomic<uint64_t>, kWriters> acknowledged{};
  const auto counts = [&] {
    Counts now;
    std::ranges::copy(acknowledged, now.begin());
    return now;
  };
  std::vector<Thread> threads;
  for (uint8_t id = 0; id < kWriters; ++id) {
    threads.emplace_back("writer", [&, id] {
      for (Writer writer(id); !done; ++acknowledged[id]) writer.commit_to(*store);
    });
  }
  EXPECT_TRUE(eventually([&] { return std::ranges::min(counts()) >= 300; }));

  // The export stands still at its first write, in the first family, until tables have been merged.
  FaultFileSystem image_disk(1);
  std::optional<Counts> at_first_write;
  image_disk.before_each([&](const FileOperation& operation) {
    if (operation.kind != FileOp::kWrite || at_first_write) return;
    at_first_write = counts();
    const uint64_t goal = merged_tables + 20;
    EXPECT_TRUE(eventually([&] { return merged_tables >= goal; }));
  });
  const Counts before = counts();
  rivize::Txn view = store->begin();
  must(spool_shard_to_file(*store, view, 1, "image", image_disk));
  done = true;
  threads.clear();

  FaultFileSystem replica_disk(1);
  const TestStore replica(test_store_options(replica_disk));
  ASSERT_OK(import_shard_streaming(*replica, 1, *must(image_disk.open("image", OpenMode::kRead))));
  ShardRows expected;
  for (uint8_t id = 0; id < kWriters; ++id) {
    Writer writer(id);
    const uint64_t commits = *parse_decimal(replica.get(Cf::kMState, writer.counter_key()).value());
    EXPECT_GE(commits, before[id]);
    EXPECT_LE(commits, (*at_first_write)[id] + 1);
    writer.replay(commits, expected);
  }
  EXPECT_TRUE(shard_rows(*replica, 1) == expected);
}

// An old shard with local rows, and a new one that takes several commits to load.
class InterruptedImport : public testing::Test {
 protected:
  enum class Found { kOld, kMarked, kNew };

  InterruptedImport() {
    FaultFileSystem disk(1);
    const TestStore source(test_store_options(disk));
    put_rows(*source, new_rows_);
    stream_ = must(export_shard(*source, 1));
    old_rows_[{Cf::kStats, Key::of(1u).to_bytes()}] = "local";
  }

  static ShardRows shard_of(const Bytes& name, uint32_t rows_a_family) {
    ShardRows rows;
    for (const Cf family : {Cf::kGNode, Cf::kTPost, Cf::kPackIndex}) {
      for (uint32_t i = 0; i < rows_a_family; ++i) {
        rows[{family, Key::of(1u, i, name).to_bytes()}] = name;
      }
    }
    for (const MetaTag tag : kPosition)
      rows[{Cf::kSMeta, keys::meta_key(1, tag).to_bytes()}] = name;
    return rows;
  }

  static void put_rows(const Store& store, const ShardRows& rows) {
    rivize::Txn txn = store.begin();
    for (const auto& [where, value] : rows) must(txn.put(store[where.first], where.second, value));
    must(txn.commit());
  }

  // Checks that the store is in one of the three states, and that an import mends the middle one.
  Found inspect(const Store& store) const {
    const ShardRows rows = shard_rows(store, 1);
    if (rows == old_rows_) return Found::kOld;
    if (rows == new_rows_) return Found::kNew;
    const auto has = [&](MetaTag tag) {
      return rows.contains({Cf::kSMeta, keys::meta_key(1, tag).to_bytes()});
    };
    EXPECT_TRUE(has(MetaTag::kInstalling));
    for (const MetaTag tag : kPosition) EXPECT_FALSE(has(tag));
    EXPECT_OK(import_shard(store, 1, stream_));
    EXPECT_TRUE(shard_rows(store, 1) == new_rows_);
    return Found::kMarked;
  }

  static constexpr MetaTag kPosition[] = {MetaTag::kAppliedIndex, MetaTag::kAppliedLogId,
                                          MetaTag::kMembership};
  ShardRows old_rows_ = shard_of("old", 500);
  const ShardRows new_rows_ = shard_of("new", 3500);
  Bytes stream_;
};

CHILD_MAIN(import_image) {
  const auto store = must(Store::open(args[0], small_buffers(FileSystem::real())));
  const auto image = must(FileSystem::real().open(args[1], OpenMode::kRead));
  report_line("begun");
  must(import_shard_streaming(*store, 1, *image));
  report_line("done");
}

TEST_F(InterruptedImport, ByAKillLeavesOldOrMarkedOrNew) {
  using Clock = std::chrono::steady_clock;
  Random random(test_seed());
  const TempDir dir;
  must(FileSystem::real().replace_file(dir / "image", dir / "image.tmp", stream_));
  TestStore store(small_buffers(FileSystem::real()));

  // The first import runs to its end, and tells how long one takes.
  Clock::duration whole{};
  int marked = 0;
  for (int round = 0; round < 10 || marked == 0; ++round) {
    ASSERT_LT(round, 200) << "no kill ever fell inside the import";
    must(delete_shard(*store, 1));
    put_rows(*store, old_rows_);
    store.close();

    ChildProcess child = ChildProcess::call("import_image", {store.path(), dir / "image"});
    ASSERT_EQ(child.read_line(), "begun");
    const auto begun = Clock::now();
    if (round == 0) {
      ASSERT_EQ(child.read_line(), "done");
      whole = Clock::now() - begun;
    } else {
      std::this_thread::sleep_for(whole * random.below(100) / 100);
    }
    child.kill();

    const bool acknowledged = round == 0 || child.read_line();
    store.reopen();
    const Found found = inspect(*store);
    EXPECT_TRUE(found == Found::kNew || !acknowledged);
    marked += found == Found::kMarked;
  }
}

TEST_F(InterruptedImport, ByAPowerCutAfterAnyFileOperationLeavesOldOrMarkedOrNew) {
  FaultFileSystem disk(test_seed());
  TestStore store(small_buffers(disk));
  put_rows(*store, old_rows_);
  store.reopen();

  Mutex mutex;
  std::vector<std::unique_ptr<FaultFileSystem>> remains;
  disk.after_each([&](const FileOperation& operation) {
    if (!operation.changes_disk()) return;
    const MutexLock lock(mutex);
    remains.push_back(disk.copy_after_power_cut(PowerLoss::kSomeOfEach));
    // What an interval sync at this very moment would have saved: every commit so far.
    if (operation.kind == FileOp::kWrite && operation.path.ends_with(".log")) {
      remains.push_back(disk.copy_after_kill());
    }
  });
  remains.push_back(disk.copy_after_power_cut());
  ASSERT_OK(import_shard(*store, 1, stream_));
  store.close();
  disk.after_each(nullptr);

  std::set<Found> seen;
  for (auto& remain : remains) {
    seen.insert(inspect(*must(Store::open(store.path(), small_buffers(*remain)))));
    remain.reset();
  }
  EXPECT_EQ(seen, (std::set{Found::kOld, Found::kMarked, Found::kNew}));
}

}  // namespace
}  // namespace kelbrant::storage
