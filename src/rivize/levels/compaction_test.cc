#include "rivize/levels/compaction.h"

#include <set>

#include <fmt/core.h>

#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "rivize/testing/table_fixture.h"

namespace kelbrant::rivize {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

class CompactionTest : public TableFixture {
 protected:
  CompactionTest() { config.l0_compaction_trigger = 1; }

  // Until nothing is due.
  Result<> run(size_t threads = 1) {
    reopen();
    while (TRY(compact(space, *this, threads))) {
    }
    return {};
  }

  // Such as "1:a-c", or "1:a-c/name" with a partition.
  std::vector<std::string> layout() {
    std::vector<std::string> tables;
    for (const SstMeta& table : current->records()) {
      tables.push_back(fmt::format("{}:{}-{}{}", table.level, table.smallest, table.largest,
                                   table.partition ? '/' + *table.partition : ""));
    }
    return tables;
  }
};

TEST_F(CompactionTest, Level0IsMergedAtItsTriggerWithTheTablesItOverlaps) {
  config.l0_compaction_trigger = 2;
  add_table({{"a", 1}}, 1);
  add_table({{"c", 2}, {"e", 3}}, 1);
  add_table({{"x", 4}}, 1);
  add_table({{"d", 5}});
  EXPECT_FALSE(compaction_due(config, *current, readers()));
  ASSERT_OK(run());
  EXPECT_THAT(layout(), ElementsAre("0:d-d", "1:a-a", "1:c-e", "1:x-x"));

  clock.advance(1s);
  const auto newest = add_table({{"f", 6}})->meta().created_ns;
  clock.advance(1s);
  EXPECT_TRUE(compaction_due(config, *current, readers()));
  ASSERT_OK(run());
  EXPECT_THAT(layout(), ElementsAre("1:a-a", "1:c-f", "1:x-x"));
  EXPECT_THAT(files_in("db/cf-a"), ElementsAre("1.klog", "3.klog", "6.klog"));
  EXPECT_EQ(current->level(1)[1]->meta().created_ns, newest);
}

TEST_F(CompactionTest, TablesSinkUntilALevelHasRoomEvenWithSettingsOfZero) {
  config = {.write_buffer_size = 0, .level_fanout = 0, .l0_compaction_trigger = 0};
  add_table({{"k", 1, "v"}});
  ASSERT_OK(run());
  EXPECT_THAT(layout(), ElementsAre("12:k-k"));  // 1,361 bytes fit into 2^11
}

TEST_F(CompactionTest, KeepsExactlyTheVersionsThatSomeReaderCanSee) {
  const int64_t now = clock.now_ns();
  const auto put = [](uint64_t seq, int64_t expiry = 0) {
    return TestRow{"k", seq, Bytes(100 * seq, 'v'), expiry, false, true};
  };
  const auto del = [](uint64_t seq) { return TestRow::deleted("k", seq); };
  const struct {
    TestRows versions;
    uint64_t oldest;
    TestRows above_bottom, at_bottom;
    std::vector<uint64_t> held = {};
  } cases[] = {
      {{put(7), put(5), put(3)}, 9, {put(7)}, {put(7)}},
      {{put(7), put(5), put(3)}, 5, {put(7), put(5)}, {put(7), put(5)}},
      {{del(7), put(5)}, 7, {del(7)}, {}},
      {{del(7), put(5)}, 6, {del(7), put(5)}, {del(7), put(5)}},
      {{put(7), del(5), put(3)}, 6, {put(7), del(5)}, {put(7)}},
      {{put(7, now), put(5)}, 9, {put(7, now)}, {}},
      {{put(7, now + 1), put(5)}, 9, {put(7, now + 1)}, {put(7, now + 1)}},
      // Without the expired version, new readers would see the old one again.
      {{put(7, now), put(5)}, 6, {put(7, now), put(5)}, {put(7, now), put(5)}},
      // One that reads for long needs only what it sees itself.
      {{put(7), put(6), put(5), put(3)}, 9, {put(7), put(5)}, {put(7), put(5)}, {5}},
      {{put(7), del(5), put(3), put(2)}, 9, {put(7), put(3)}, {put(7), put(3)}, {4}},
      {{put(7), put(5), put(3)}, 6, {put(7), put(5), put(3)}, {put(7), put(5), put(3)}, {3, 4}},
  };
  for (const auto& c : cases) {
    for (const bool bottom : {false, true}) {
      current.reset();
      reopen();
      if (!bottom) add_table({{"z", 1}}, 2);
      for (const TestRow& version : c.versions) add_table({version});
      snapshot = c.oldest;
      held = c.held;
      ASSERT_OK(run());
      TestRows rows = must(scan(*current));
      std::erase(rows, TestRow{"z", 1});
      EXPECT_EQ(rows, bottom ? c.at_bottom : c.above_bottom);
    }
  }
}

TEST_F(CompactionTest, OldVersionsGoSoonAfterTheirReaders) {
  reopen();
  const TestRow newest{"k", 7, Bytes(5000, 'v')};
  add_table({{"k", 3, Bytes(5000, 'v')}});
  add_table({newest});
  held = {3, 5};
  for (const size_t versions : {2, 2, 1}) {
    while (must(compact(space, *this, 1))) {
    }
    EXPECT_FALSE(compaction_due(config, *current, readers()));
    EXPECT_THAT(layout(), ElementsAre("1:k-k"));
    EXPECT_EQ(must(scan(*current)).size(), versions);
    if (!held.empty()) held.erase(held.begin());
  }
  EXPECT_EQ(must(scan(*current)), TestRows{newest});
}

TEST_F(CompactionTest, OutputsAreCutBySizeButOnlyBetweenKeys) {
  config.write_buffer_size = 10'000;
  config.level_fanout = 1000;
  config.comparator = "case_insensitive";
  config.partition_rules = {{"B", "upper"}};
  reopen();
  TestRows rows = {{"a", 1, Bytes(9000, 'v')}};
  for (uint64_t seq = 40; seq > 1; --seq)
    rows.push_back({seq % 2 ? "B" : "b", seq, Bytes(1000, 'v')});
  rows.push_back({"c", 1});
  add_table(rows);
  snapshot = 1;
  ASSERT_OK(run());
  EXPECT_THAT(layout(), ElementsAre("2:a-b", "2:c-c"));
  EXPECT_EQ(must(scan(*current)), rows);
}

TEST_F(CompactionTest, VersionsThatAnOlderMergeCutApartAreMergedTogether) {
  add_table({{"a", 1}, TestRow::deleted("k", 5)}, 1);
  add_table({{"k", 4, "deleted since"}, {"m", 2}}, 1);
  add_table({{"b", 6}});
  ASSERT_OK(run());
  EXPECT_EQ(must(scan(*current)), (TestRows{{"a", 1}, {"b", 6}, {"m", 2}}));
}

TEST_F(CompactionTest, OnlyTheBottomIsCutByPartition) {
  config.partition_rules = {{"b", "x"}, {"bb", "y"}, {"c", "x"}};
  const TestRows rows = {{"a", 1}, {"b1", 1}, {"b2", 1}, {"bb", 1}, {"bc", 1}, {"c", 1}, {"d", 1}};
  add_table(rows);
  ASSERT_OK(run());
  EXPECT_THAT(layout(),
              ElementsAre("1:a-a", "1:b1-b2/x", "1:bb-bb/y", "1:bc-bc/x", "1:c-c/x", "1:d-d"));

  add_table({{"z", 1}}, 2);
  add_table(rows);
  ASSERT_OK(run());
  EXPECT_THAT(layout(), ElementsAre("1:a-d", "2:z-z"));
}

TEST_F(CompactionTest, ASchemeThatWasNeverBoundFailsTheMerge) {
  config.partition_scheme = "by day";
  add_table({{"k", 1}});
  EXPECT_EQ(error_text(run()),
            R"(invalid arguments: column family "a" uses derived partition scheme "by day", which )"
            "was not registered in Options::partition_fns");
}

TEST_F(CompactionTest, ALargeMergeIsSplitOverThreads) {
  config.write_buffer_size = 100'000;
  config.level_fanout = 1000;
  add_table(numbered_rows(0, 4000, 1));
  add_table(numbered_rows(0, 4000, 2));
  Mutex mutex;
  std::set<std::string> writers;
  disk.before_each([&](const FileOperation& operation) {
    const MutexLock lock(mutex);
    if (operation.kind == FileOp::kWrite) writers.emplace(current_thread_name());
  });
  ASSERT_OK(run(4));
  disk.before_each(nullptr);
  EXPECT_THAT(writers, ElementsAre("main", "vesk-merge"));
  EXPECT_EQ(must(scan(*current)), numbered_rows(0, 4000, 2));
  EXPECT_EQ(space.store->block_cache_hits(), 0u);  // what the scan read, the merges had not cached
}

TEST_F(CompactionTest, ATableFlushedDuringAMergeStays) {
  config.l0_compaction_trigger = 2;
  add_table({{"a", 1}});
  add_table({{"a", 2}});
  disk.before_each([&](const FileOperation& operation) {
    if (operation.kind == FileOp::kSync && operation.path == "db/cf-a/3.klog")
      add_table({{"a", 3}});
  });
  ASSERT_OK(run());
  EXPECT_THAT(layout(), ElementsAre("0:a-a", "1:a-a"));
  EXPECT_EQ(must(scan(*current)), (TestRows{{"a", 3}, {"a", 2}}));
}

TEST_F(CompactionTest, AFamilyThatIsFlushedAllTheTimeLetsOthersHaveTheirTurn) {
  add_table({{"a", 1}});
  uint64_t flushes = 0;
  disk.before_each([&](const FileOperation& operation) {
    if (operation.kind == FileOp::kRemove && operation.path.ends_with(".klog") && flushes < 20) {
      add_table({{"a", ++flushes + 1}});
    }
  });
  reopen();
  EXPECT_TRUE(must(compact(space, *this, 1)));
  disk.before_each(nullptr);
  EXPECT_THAT(layout(), ElementsAre("0:a-a", "1:a-a"));
}

TEST_F(CompactionTest, AFewNeighboursAreMergedAtATimeWhereTheNextLevelHasLeast) {
  config.write_buffer_size = 1000;
  config.level_fanout = 10;
  for (const char* key : {"a", "b", "c", "d", "e", "f", "g", "h"}) add_table({{key, 2}}, 1);
  for (const char* key : {"a", "c", "d", "h"}) add_table({{key, 1}}, 2);
  add_table({{"z", 1}}, 3);
  reopen();
  EXPECT_THAT(must(compact(space, *this, 1)), true);
  EXPECT_THAT(layout(), ElementsAre("1:a-a", "1:b-b", "1:c-c", "1:h-h", "2:a-a", "2:c-c", "2:d-g",
                                    "2:h-h", "3:z-z"));
}

// What older merges left: the versions of one key in two neighbours, here on two levels.
TEST_F(CompactionTest, ATombstoneNeverLeavesWithoutTheValuesItHides) {
  config.write_buffer_size = 1000;
  for (uint64_t oldest : {kMaxSeq, uint64_t{6}}) {
    current.reset();
    reopen();
    snapshot = oldest;
    for (const char* key : {"a", "b", "c"}) add_table({{key, 9}}, 1);
    add_table({{"d", 9}, TestRow::deleted("k", 8)}, 1);
    add_table({{"k", 7, "deleted since"}, {"m", 9}}, 1);
    for (const char* key : {"n", "o", "p", "q"}) add_table({{key, 9}}, 1);
    add_table({{"a", 1}, {"k", 4, "overwritten"}}, 2);
    add_table({{"k", 3, "overwritten"}, {"n", 1}}, 2);
    reopen();
    for (bool more = true; more;) {
      more = must(compact(space, *this, 1));
      const auto found = must(look_up(*current, "k"));
      EXPECT_TRUE(!found || found->tombstone) << testing::PrintToString(layout());
    }
  }
}

TEST_F(CompactionTest, AMergeOpensEachOfManySmallTablesOnce) {
  options.table_cache_capacity = 8;
  options.file_cache_capacity = 8;
  config.write_buffer_size = 20'000;
  config.level_fanout = 1000;
  for (size_t table = 0; table < 200; ++table) add_table(numbered_rows(table, 1, 1), 1);
  add_table(numbered_rows(0, 200, 2));
  const uint64_t opens = disk.operations(FileOp::kOpen);
  ASSERT_OK(run(2));
  EXPECT_LT(disk.operations(FileOp::kOpen) - opens, 250u);
  EXPECT_EQ(must(scan(*current)), numbered_rows(0, 200, 2));
}

// Merges whose outputs fill level 1 but do not overfill it.
class InterruptedMergeTest : public CompactionTest {
 protected:
  InterruptedMergeTest() {
    config.write_buffer_size = 10'000;
    config.compression = Compression::kZstd;
    add_table(numbered_rows(0, 40, 1, 600));
    add_table(rows);
  }

  const TestRows rows = numbered_rows(0, 40, 2, 600);
  const std::vector<std::string> input_files = {"1.klog", "1.vlog", "2.klog", "2.vlog"};
};

TEST_F(InterruptedMergeTest, AFailureBeforeTheInstallChangesNothingAndLeavesNoFile) {
  for (uint64_t n = 1;; ++n) {
    bool installing = false;
    // For good, as what fails once is read again.
    std::optional<std::pair<FileOp, std::string>> broken;
    disk.fail_always([&, left = n](const FileOperation& operation) mutable {
      installing |= operation.path.contains("MANIFEST");
      const std::pair which(operation.kind, std::string(operation.path));
      if (!installing && operation.kind != FileOp::kClose && --left == 0) broken = which;
      return broken == which;
    });
    const Result<> merged = run(2);
    const bool failed = broken.has_value();
    disk.stop_failing();
    ASSERT_EQ(error_text(merged), failed ? "io error: Input/output error" : kNoError);
    if (!failed) break;
    ASSERT_EQ(files_in("db/cf-a"), input_files);
    ASSERT_EQ(current->level(0).size(), 2u);
  }
  EXPECT_EQ(must(scan(*current)), rows);
}

TEST_F(InterruptedMergeTest, AStoppedMergeLeavesNoFile) {
  disk.before_each([&](const FileOperation& operation) {
    if (operation.kind == FileOp::kRead) stop = true;
  });
  ASSERT_OK(run(2));
  EXPECT_EQ(files_in("db/cf-a"), input_files);
  EXPECT_EQ(current->level(0).size(), 2u);
}

TEST_F(InterruptedMergeTest, AFailedInstallKeepsBothInputsAndOutputs) {
  disk.fail_once([](const FileOperation& operation) {
    return operation.kind == FileOp::kSyncDir && operation.path == "db";
  });
  EXPECT_EQ(error_text(run()), "io error: Input/output error");
  current.reset();
  EXPECT_THAT(files_in("db/cf-a"), testing::IsSupersetOf(input_files));
  const Manifest renamed = must(Manifest::load(disk, "db"));
  EXPECT_EQ(must(scan(*Levels::load(space, renamed.column_families[0].tables))), rows);
}

TEST_F(InterruptedMergeTest, APowerCutAtAnyMomentLeavesEveryRow) {
  disk.after_each([&](const FileOperation& operation) {
    if (!operation.changes_disk()) return;
    const auto after = disk.copy_after_power_cut(PowerLoss::kSomeOfEach);
    const TableSpace restarted{must(TableStore::open({.path = "db", .file_system = after.get()})),
                               "a"};
    const Manifest manifest = must(Manifest::load(*after, "db"));
    TestRows found = must(scan(*Levels::load(restarted, manifest.column_families[0].tables)));
    std::erase_if(found, [](const TestRow& row) { return row.seq == 1; });
    EXPECT_EQ(found, rows);
  });
  ASSERT_OK(run(2));
  disk.after_each(nullptr);
  EXPECT_THAT(current->level(0), IsEmpty());
}

TEST_F(CompactionTest, FifoDropsTheOldestTablesBySizeAndByAge) {
  config.compaction_style = CompactionStyle::kFifo;
  for (uint64_t seq = 1; seq <= 5; ++seq) {
    add_table({{"k", seq, "v"}});
    clock.advance(1s);
  }
  ASSERT_OK(run());
  EXPECT_EQ(current->table_count(), 5u);

  config.fifo_max_bytes = 3 * 1361;
  ASSERT_OK(run());
  EXPECT_THAT(files_in("db/cf-a"), ElementsAre("3.klog", "4.klog", "5.klog"));

  config.fifo_ttl = 2s;  // the age of the fourth
  ASSERT_OK(run());
  EXPECT_THAT(files_in("db/cf-a"), ElementsAre("4.klog", "5.klog"));
  EXPECT_EQ(must(Manifest::load(disk, "db")).column_families[0].tables.size(), 2u);
}

TEST_F(CompactionTest, FifoKeepsATombstoneAsLongAsTheValueItHides) {
  config.compaction_style = CompactionStyle::kFifo;
  config.fifo_ttl = 10s;
  // Flushes run in parallel, so the file of the newer memtable can be the older one.
  const TableRef newer = must(write_table({TestRow::deleted("k", 2)}));
  clock.advance(5s);
  add_table({{"k", 1, "v"}});
  must(install({.added = {newer}}));

  clock.advance(6s);
  ASSERT_OK(run());
  EXPECT_EQ(must(look_up(*current, "k")), TestRow::deleted("k", 2));
  clock.advance(5s);
  ASSERT_OK(run());
  EXPECT_EQ(current->table_count(), 0u);
}

}  // namespace
}  // namespace kelbrant::rivize
