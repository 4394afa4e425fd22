// Tables, merges and tiers as a user of the database meets them.

#include <algorithm>
#include <optional>
#include <set>

#include <fmt/core.h>

#include "base/random.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/manual_clock.h"
#include "base/threads/thread.h"
#include "rivize/table/manifest.h"
#include "rivize/testing/test_db.h"

namespace kelbrant::rivize {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::Not;

class LevelsInDb : public testing::Test {
 protected:
  LevelsInDb() { options.clock = &clock; }

  // Closing flushes.
  void reopen() {
    db.reset();
    db.emplace(options, config);
    must((*db)->settle());
  }

  void put(const Rows& rows) {
    for (const auto& [key, value] : rows) must(db->put("a", key, value));
  }

  static Rows rows_with(char filler, int count) {
    Rows rows;
    for (int i = 0; i < count; ++i) {
      rows.emplace_back(fmt::format("k{:04}", i), Bytes(i % 10 == 0 ? 600 : 100, filler));
    }
    return rows;
  }

  std::vector<SstMeta> listed() {
    return must(Manifest::load(disk, "db")).column_families[0].tables;
  }
  std::vector<std::string> klogs(const std::string& root = "db") {
    return names_in(disk, root + "/cf-a", ".klog");
  }

  ManualClock clock;
  FaultFileSystem disk{test_seed(), clock};
  Options options = unified_options(disk);
  ColumnFamilyConfig config;
  std::optional<TestDb> db;
};

// A state is 100 keys of 1,000 bytes that no compression makes smaller.
TEST_F(LevelsInDb, ForAReaderItKeepsWhatThatSeesAndNoMore) {
  constexpr uint64_t kState = 100'000;
  options.most_kept_for_readers = 3 * kState;
  options.part_move_interval = 10ms;
  config.l0_compaction_trigger = 1;
  reopen();
  Random random(test_seed());
  const auto replace_all = [&] {
    Rows rows;
    for (int i = 0; i < 100; ++i) {
      Bytes value(1000, 0);
      for (char& byte : value) byte = static_cast<char>(random.next());
      rows.emplace_back(fmt::format("k{:02}", i), std::move(value));
    }
    put(rows);
    must((*db)->settle());
    return rows;
  };
  const Rows first = replace_all();
  std::optional<Txn> reader((*db)->begin());
  for (int i = 0; i < 10; ++i) replace_all();
  EXPECT_EQ(rows_of(reader->new_iterator((*db)["a"])), first);
  EXPECT_LT((*db)->stats().bytes, 3 * kState);
  EXPECT_FALSE(reader->is_overdue());

  // Each of many has a state of its own.
  std::vector<Txn> others;
  for (int i = 0; i < 4; ++i) {
    others.push_back((*db)->begin());
    replace_all();
  }
  const auto count_overdue = [&] { return std::ranges::count_if(others, &Txn::is_overdue); };
  EXPECT_EQ(reader->is_overdue() + count_overdue(), 1);
  reader.reset();
  others.clear();
  EXPECT_TRUE(eventually([&] { return (*db)->stats().bytes < 3 * kState / 2; }));
}

// Groups of any size, whose keys differ only far behind the bytes that a search looks at first.
TEST_F(LevelsInDb, SeeksFindTheStartMiddleAndEndOfGroupsInOverlappingTables) {
  const auto key = [](int group, uint64_t member) {
    return fmt::format("{:02}/a long stretch that all share/{:03}", group, member);
  };
  Random random(test_seed());
  std::set<Bytes> keys;
  for (int table = 0; table < 3; ++table) {
    reopen();
    for (int group = 0; group < 40; ++group) {
      for (uint64_t left = random.below(random.one_in(4) ? 200 : 6); left > 0; --left) {
        must(db->put("a", *keys.insert(key(group, 1 + random.below(298))).first, "v"));
      }
    }
  }
  reopen();

  Txn txn = (*db)->begin();
  Iterator rows = txn.new_iterator((*db)["a"]);
  for (const int stride : {1, 7, 39}) {
    for (int turn = 0; turn < 40; ++turn) {
      for (const uint64_t member : {uint64_t{0}, random.below(300), uint64_t{299}}) {
        const Bytes target = key(turn * stride % 40, member);
        const auto expected = keys.lower_bound(target);
        rows.seek(target);
        ASSERT_EQ(rows.valid() ? rows.key() : "none", expected != keys.end() ? *expected : "none");
        ASSERT_EQ(value_of(txn, (*db)["a"], target), keys.contains(target) ? "v" : kAbsent);
      }
    }
  }
}

TEST_F(LevelsInDb, AnnouncedReadsTouchNoFileAndChangeNoAnswer) {
  config.vlog_threshold = 1000;
  options.block_cache_bytes = 256 << 10;
  reopen();
  const Rows rows = rows_with('v', 9000);
  put(rows);
  reopen();

  Random random(test_seed());
  Txn txn = (*db)->begin();
  for (int round = 0; round < 50; ++round) {
    std::vector<size_t> drawn(random.below(2 * Txn::kPrefetchedKeys));
    std::vector<ByteView> keys = {"", "k0000 and more", "z"};
    for (size_t& row : drawn) keys.push_back(rows[row = random.below(rows.size())].first);

    const uint64_t operations = disk.operations();
    txn.prefetch((*db)["a"], keys);
    ASSERT_EQ(disk.operations(), operations);
    for (const size_t row : drawn) {
      ASSERT_EQ(value_of(txn, (*db)["a"], rows[row].first), rows[row].second);
    }
  }
}

TEST_F(LevelsInDb, ADamagedBlockEndsAScanWithAnError) {
  reopen();
  const Rows rows = rows_with('v', 1000);
  put(rows);
  reopen();
  const auto file = must(disk.open("db/cf-a/1.klog", OpenMode::kUpdate));
  must(file->write_at(must(file->size()) / 2, "\xff"));

  Iterator it = (*db)->begin().new_iterator((*db)["a"]);
  size_t count = 0;
  for (it.seek_to_first(); it.valid(); it.next()) ASSERT_EQ(it.key(), rows[count++].first);
  EXPECT_NEAR(count, 500, 60);
  EXPECT_EQ(error_text(it.status()), "corruption: block: checksum mismatch");
  EXPECT_EQ(error_text((*db)->begin().find((*db)["a"], rows[count].first)),
            error_text(it.status()));
  EXPECT_EQ(db->get("a", rows.back().first), rows.back().second);
}

TEST_F(LevelsInDb, AnIteratorKeepsItsTablesWhileTheyAreMergedAway) {
  options.unified_write_buffer = 16 << 10;
  options.file_cache_capacity = 1;  // so it is no open descriptor that keeps them
  config.l0_compaction_trigger = 1;
  reopen();
  const Rows old_rows = rows_with('1', 500);
  put(old_rows);
  reopen();
  const std::vector<std::string> old_files = klogs();
  ASSERT_GT(old_files.size(), 2u);

  Iterator it = (*db)->begin().new_iterator((*db)["a"]);
  it.seek_to_first();
  const auto an_old_table_is_listed = [&] {
    return std::ranges::any_of(listed(), [&](const SstMeta& table) {
      return std::ranges::count(old_files, fmt::format("{}.klog", table.id)) > 0;
    });
  };
  for (int round = 0; an_old_table_is_listed(); ++round) {
    ASSERT_LT(round, 100);
    put(rows_with('2', 500));
    must((*db)->settle());
  }
  EXPECT_THAT(klogs(), testing::IsSupersetOf(old_files));
  EXPECT_EQ(rows_of(std::move(it)), old_rows);
  must((*db)->settle());
  EXPECT_EQ(klogs().size(), listed().size());
  for (const std::string& name : old_files) EXPECT_THAT(klogs(), Not(Contains(name)));
}

TEST_F(LevelsInDb, AReaderThatOutlivesItsDatabaseDeletesNothing) {
  config.l0_compaction_trigger = 2;
  reopen();
  put({{"k", "1"}});
  must((*db)->settle());
  std::optional<Iterator> reader = (*db)->begin().new_iterator((*db)["a"]);
  put({{"k", "2"}});
  must((*db)->settle());
  db.reset();

  // A new database in its place uses the name of the reader's merged table again.
  must(disk.rename("db", "old"));
  reopen();
  put({{"k", "3"}});
  must((*db)->settle());
  reader.reset();
  EXPECT_THAT(klogs(), testing::ElementsAre("1.klog"));
}

TEST_F(LevelsInDb, AnOldSnapshotReadsAKeyWhoseVersionsOutgrowATable) {
  options.unified_write_buffer = 4 << 10;
  reopen();
  std::vector<Txn> readers;
  const auto value = [](size_t version) { return fmt::format("{:400}", version); };
  for (size_t version = 0; version < 200; ++version) {
    put({{"j", "before"}, {"k", value(version)}, {"l", "after"}});
    readers.push_back((*db)->begin());
  }
  must((*db)->settle());
  EXPECT_THAT(listed(), Contains(testing::Truly([&](const SstMeta& table) {
                return table.level > 0 && table.bytes() > 4 * options.unified_write_buffer;
              })));
  for (size_t version = 0; version < readers.size(); ++version) {
    ASSERT_EQ(value_of(readers[version], (*db)["a"], "k"), value(version));
    ASSERT_EQ(rows_of(readers[version].new_iterator((*db)["a"])),
              (Rows{{"j", "before"}, {"k", value(version)}, {"l", "after"}}));
  }
}

TEST_F(LevelsInDb, AFifoFamilyKeepsItsNewestRows) {
  options.unified_write_buffer = 16 << 10;
  config.compaction_style = CompactionStyle::kFifo;
  config.fifo_max_bytes = 50'000;
  reopen();
  const Rows rows = rows_with('v', 2000);
  put(rows);
  reopen();
  const Rows kept = db->rows("a");
  EXPECT_NEAR(kept.size(), 250, 75);
  EXPECT_EQ(kept, Rows(rows.end() - kept.size(), rows.end()));
  EXPECT_LE((*db)->stats().bytes, config.fifo_max_bytes);
  EXPECT_EQ(klogs().size(), listed().size());
}

// A queue is deleted from its old end, so new keys never meet the tombstones of old ones. Were
// those not merged by themselves, thirty times as much would stay.
TEST_F(LevelsInDb, AQueueTakesLittleMoreRoomThanItHolds) {
  constexpr uint64_t kHeld = 2'000, kRows = 120'000;
  options.unified_write_buffer = config.write_buffer_size = 32 << 10;
  reopen();
  const auto key = [](uint64_t row) { return fmt::format("{:08}", row); };
  for (uint64_t row = 0; row < kRows; ++row) {
    must(db->put("a", key(row), Bytes(300, 'v')));
    if (row < 2 * kHeld || row % kHeld != 0) continue;
    for (uint64_t old = row - 2 * kHeld; old < row - kHeld; ++old) must(db->remove("a", key(old)));
  }
  must((*db)->settle());
  EXPECT_LT((*db)->stats().bytes, 20 * kHeld * 300);
}

TEST_F(LevelsInDb, AMergeClearsAwayWhatExpiredOrWasDeletedInAnyCase) {
  config.comparator = "case_insensitive";
  config.l0_compaction_trigger = 2;
  reopen();
  put({{"deleted", "1"}, {"expired", "1"}, {"kept", "1"}});
  reopen();
  EXPECT_EQ(db->get("a", "KEPT"), "1");
  must(db->remove("a", "Deleted"));
  must(db->put("a", "EXPIRED", "2", 1s));
  must(db->put("a", "Kept", "2", 1h));
  clock.advance(1s);
  reopen();
  EXPECT_EQ(db->rows("a"), (Rows{{"Kept", "2"}}));
  ASSERT_EQ(listed().size(), 1u);
  EXPECT_EQ(listed()[0].entries, 1u);
}

TEST_F(LevelsInDb, AFailedMergeHarmsNothingAndIsTriedAgain) {
  options.unified_write_buffer = 16 << 10;
  reopen();
  disk.fail_always([](const FileOperation& operation) {
    return operation.kind == FileOp::kSync && !current_thread_name().starts_with("vesk-flush") &&
           operation.path.ends_with(".klog");
  });
  put(rows_with('1', 1000));
  EXPECT_EQ(error_text((*db)->settle()), "io error: Input/output error");
  EXPECT_EQ(listed().back().level, 0u);
  EXPECT_EQ(klogs().size(), listed().size());
  EXPECT_EQ(db->rows("a"), rows_with('1', 1000));

  disk.stop_failing();
  put(rows_with('2', 1000));
  must((*db)->settle());
  EXPECT_GT(listed().back().level, 0u);
  EXPECT_EQ(db->rows("a"), rows_with('2', 1000));
}

class ByFirstByte final : public PartitionFn {
  size_t boundary(ByteView) const override { return 1; }
  std::optional<std::string> name_of(ByteView key) const override {
    return Bytes(key.substr(0, 1));
  }
  std::optional<std::string> name() const override { return "first byte"; }
};

TEST_F(LevelsInDb, APartitionNamedAfterABinaryKeyLeavesTheManifestReadable) {
  options.partition_fns = {std::make_shared<ByFirstByte>()};
  config.l0_compaction_trigger = 1;
  config.partition_scheme = options.partition_fns[0];
  reopen();
  const Rows rows = {{"\xfe", "1"}, {"\xff", "2"}};
  put(rows);
  must((*db)->settle());
  ASSERT_OK(Manifest::load(disk, "db"));
  EXPECT_EQ(listed().size(), 2u);
  reopen();
  EXPECT_EQ(db->rows("a"), rows);
}

TEST_F(LevelsInDb, AnAgedPartitionMovesToItsTierAndIsReadThere) {
  options.tiers = {{"cold", "cold"}};
  options.partition_fns = {std::make_shared<ByFirstByte>()};
  options.part_move_interval = 1ms;
  config.l0_compaction_trigger = 1;
  config.partition_scheme = options.partition_fns[0];
  config.tier_rules = {{"o", "cold", 1h}};
  reopen();
  const Rows rows = {{"new", "1"}, {"old", Bytes(600, '2')}, {"older", "3"}};
  put(rows);
  reopen();
  EXPECT_EQ(klogs().size(), 2u);

  clock.advance(2h);
  ASSERT_TRUE(eventually([&] { return klogs().size() == 1; }));
  EXPECT_EQ(klogs("cold").size(), 1u);
  EXPECT_EQ(listed()[1].partition, "o");
  EXPECT_EQ(listed()[1].tier, "cold");
  EXPECT_EQ(db->rows("a"), rows);
  reopen();
  EXPECT_EQ(db->rows("a"), rows);
}

}  // namespace
}  // namespace kelbrant::rivize
