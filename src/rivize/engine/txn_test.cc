#include "rivize/txn.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/testing/fault_file_system.h"
#include "base/testing/manual_clock.h"
#include "base/threads/thread.h"
#include "rivize/testing/test_db.h"

namespace kelbrant::rivize {
namespace {

using namespace std::chrono_literals;
using enum IsolationLevel;

constexpr std::string_view kFinished = "invalid arguments: transaction already finished";
constexpr std::string_view kConflictOnK1 =
    "transaction conflict: write-write conflict on key [107, 49]";

class TxnTest : public testing::Test {
 protected:
  Options options() {
    Options options = unified_options(disk);
    options.clock = &clock;
    return options;
  }

  ManualClock clock;
  FaultFileSystem disk{test_seed()};
  TestDb db{options(), {.l0_compaction_trigger = 1}};
  ColumnFamily& a = db["a"];
};

TEST_F(TxnTest, SeesItsOwnWritesAndNobodyElseDoesUntilItCommits) {
  ASSERT_OK(db.put("a", "doomed", "old"));
  Txn txn = db->begin();
  ASSERT_OK(txn.put(a, "k", "first"));
  ASSERT_OK(txn.remove(a, "doomed"));
  Iterator early = txn.new_iterator(a);
  ASSERT_OK(txn.put(a, "k", "second"));
  ASSERT_OK(txn.put(a, "late", "3"));
  ASSERT_OK(txn.put(db["b"], "k", "elsewhere"));

  const Rows written = {{"k", "second"}, {"late", "3"}};
  EXPECT_EQ(must(txn.find(a, "k")), "second");
  EXPECT_EQ(must(txn.find(a, "doomed")), std::nullopt);
  EXPECT_EQ(rows_of(txn.new_iterator(a)), written);
  EXPECT_EQ(rows_of(std::move(early)), (Rows{{"k", "first"}}));
  EXPECT_EQ(db.rows("a"), (Rows{{"doomed", "old"}}));

  std::map<Bytes, std::optional<Bytes>> to_commit;
  txn.for_each_write(
      a, [&](ByteView key, std::optional<ByteView> value) { to_commit.emplace(key, value); });
  EXPECT_EQ(to_commit, (std::map<Bytes, std::optional<Bytes>>{
                           {"doomed", {}}, {"k", "second"}, {"late", "3"}}));

  ASSERT_OK(txn.commit());
  EXPECT_EQ(db.rows("a"), written);
  EXPECT_EQ(db.get("b", "k"), "elsewhere");
  EXPECT_EQ(error_text(txn.put(a, "k", "v")), kFinished);
  EXPECT_EQ(error_text(txn.remove(a, "k")), kFinished);
  EXPECT_EQ(error_text(txn.commit()), kFinished);

  ASSERT_OK(db->settle());
  EXPECT_EQ(rows_of(txn.new_iterator(a)), (Rows{{"doomed", "old"}}));
}

TEST_F(TxnTest, ThousandsOfWritesAreFoundAndScannedAsTheyAreMade) {
  Txn txn = db->begin();
  for (int number = 0; number < 6000; ++number) {
    ColumnFamily& family = db[number % 2 == 0 ? "a" : "b"];
    const Bytes key = std::to_string(number / 2 % 2000);
    const Bytes before = number < 4000 ? Bytes(kAbsent) : std::to_string(number - 4000);
    ASSERT_EQ(value_of(txn, family, key), before);
    ASSERT_OK(txn.put(family, key, std::to_string(number)));
    ASSERT_EQ(rows_of(txn.new_iterator_bounded(family, Bound::included(key), Bound::included(key))),
              (Rows{{key, std::to_string(number)}}));
  }
  const Rows written = rows_of(txn.new_iterator(a));
  ASSERT_OK(txn.commit());
  EXPECT_EQ(written.size(), 2000u);
  EXPECT_EQ(db.rows("a"), written);
}

TEST_F(TxnTest, ADroppedTransactionLeavesNothingToTheNext) {
  ASSERT_OK(db->begin().put(a, "dropped", "v"));
  ASSERT_OK(db.put("a", "kept", "v"));
  EXPECT_EQ(db.rows("a"), (Rows{{"kept", "v"}}));
}

TEST_F(TxnTest, AFoundValueCanBeTheArgumentOfTheNextCall) {
  const Bytes pointer(100, 'p');
  ASSERT_OK(db.put("a", "k", pointer));
  ASSERT_OK(db.put("a", pointer, "target"));
  Txn txn = db->begin();
  const ByteView in_memtable = *must(txn.find(a, "k"));
  ASSERT_OK(db->settle());
  EXPECT_EQ(value_of(txn, a, in_memtable), "target");
  EXPECT_EQ(value_of(txn, a, *must(txn.find(a, "k"))), "target");
}

TEST_F(TxnTest, EachIsolationLevelSeesAndRefusesWhatItPromises) {
  constexpr std::string_view kReadSet = "transaction conflict: read-set changed";
  const struct {
    IsolationLevel level;
    std::string_view sees, writing_it, having_read_it;
  } cases[] = {
      {kReadUncommitted, "new", kNoError, kNoError},   {kReadCommitted, "new", kNoError, kNoError},
      {kRepeatableRead, "old", kNoError, kNoError},    {kSnapshot, "old", kConflictOnK1, kNoError},
      {kSerializable, "old", kConflictOnK1, kReadSet},
  };
  for (const bool merged : {false, true}) {
    for (const auto& [level, sees, writing_it, having_read_it] : cases) {
      SCOPED_TRACE(testing::Message() << "level " << int(level) << ", merged " << merged);
      ASSERT_OK(db.put("a", "k1", "old"));
      Txn writer = db->begin_with_isolation(level);
      Txn reader = db->begin_with_isolation(level);
      Txn scanner = db->begin_with_isolation(level);
      Txn only_reader = db->begin_with_isolation(level);
      EXPECT_EQ(value_of(only_reader, a, "k1"), "old");
      ASSERT_OK(db.put("a", "k1", "new"));
      if (merged) {
        ASSERT_OK(db->settle());
      }

      EXPECT_EQ(value_of(only_reader, a, "k1"), sees);
      EXPECT_OK(only_reader.commit());
      EXPECT_EQ(rows_of(scanner.new_iterator(a)), (Rows{{"k1", Bytes(sees)}}));
      ASSERT_OK(scanner.put(db["b"], "k1", "v"));
      EXPECT_OK(scanner.commit());
      EXPECT_EQ(value_of(reader, a, "k1"), sees);
      ASSERT_OK(reader.put(db["c"], "k1", "v"));
      EXPECT_EQ(error_text(reader.commit()), having_read_it);
      ASSERT_OK(writer.put(a, "k1", "mine"));
      EXPECT_EQ(error_text(writer.commit()), writing_it);
      EXPECT_EQ(db.get("a", "k1"), writing_it == kNoError ? "mine" : "new");
      EXPECT_EQ(error_text(writer.commit()), kFinished);
    }
  }
}

TEST_F(TxnTest, AKeyThatCameAndWentStillConflictsAfterAMerge) {
  Txn writer = db->begin();
  Txn reader = db->begin_with_isolation(kSerializable);
  EXPECT_EQ(value_of(reader, a, "k1"), kAbsent);
  ASSERT_OK(db.put("a", "k1", "v"));
  ASSERT_OK(db.remove("a", "k1"));
  ASSERT_OK(db->settle());

  ASSERT_OK(writer.put(a, "k1", "mine"));
  EXPECT_EQ(error_text(writer.commit()), kConflictOnK1);
  ASSERT_OK(reader.put(a, "k2", "mine"));
  EXPECT_EQ(error_text(reader.commit()), "transaction conflict: read-set changed");
}

TEST_F(TxnTest, AnExpiredKeyReadsAsDeletedAndHidesOlderValues) {
  ASSERT_OK(db.put("a", "k", "older"));
  ASSERT_OK(db.put("a", "k", "brief", 10s));
  ASSERT_OK(db.put("a", "lasting", "v", std::chrono::nanoseconds::max()));
  clock.advance(10s - 1ns);
  EXPECT_EQ(db.get("a", "k"), "brief");
  Iterator before = db->begin().new_iterator(a);

  clock.advance(1ns);
  EXPECT_EQ(rows_of(std::move(before)), (Rows{{"k", "brief"}, {"lasting", "v"}}));
  const auto logged = disk.copy_after_kill();
  Options replayed = options();
  replayed.file_system = logged.get();
  EXPECT_EQ(TestDb(replayed).rows("a"), (Rows{{"lasting", "v"}}));
  EXPECT_EQ(db.get("a", "k"), kAbsent);
  ASSERT_OK(db->settle());
  EXPECT_EQ(db.get("a", "k"), kAbsent);
}

TEST_F(TxnTest, KeysThatCompareEqualAreOneKey) {
  ColumnFamily& names =
      *must(db->create_column_families({{"names", {.comparator = "case_insensitive"}}}))[0];
  Txn loser = db->begin();
  ASSERT_OK(loser.put(names, "k1", "lost"));
  ASSERT_OK(db.put("names", "K1", "v"));
  EXPECT_EQ(error_text(loser.commit()), kConflictOnK1);

  Txn txn = db->begin();
  ASSERT_OK(txn.put(names, "Ada", "1"));
  ASSERT_OK(txn.put(names, "ADA", "2"));
  ASSERT_OK(txn.put(names, "k1", "3"));
  EXPECT_EQ(value_of(txn, names, "ada"), "2");
  ASSERT_OK(txn.commit());
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(db.get("names", "aDa"), "2");
    EXPECT_EQ(db.rows("names"), (Rows{{"ADA", "2"}, {"k1", "3"}}));
    ASSERT_OK(db->settle());
  }
}

// Transfers between accounts in two families, while buffers rotate, flush and merge all the time.
TEST(TxnThreads, NoUpdateIsLostAndNoReaderSeesHalfACommit) {
  constexpr int kWriters = 4;
  constexpr int kTransfers = 400;
  for (const auto layout : {unified_options, per_family_options}) {
    for (const SyncMode mode : {SyncMode::kNone, SyncMode::kFull}) {
      FaultFileSystem disk(test_seed());
      Options options = layout(disk, "db");
      options.unified_sync_mode = mode;
      options.unified_write_buffer = 4 << 10;
      TestDb db(options, {.l0_compaction_trigger = 2});
      const auto balance = [&](Txn& txn, std::string_view family, ByteView key) {
        const Bytes value = value_of(txn, db[family], key);
        return value == kAbsent ? 0 : std::stoi(value);
      };
      const auto total = [&](Txn& txn, std::string_view family) {
        int sum = 0;
        for (const auto& row : rows_of(txn.new_iterator(db[family]))) sum += std::stoi(row.second);
        return sum;
      };

      std::atomic<int> writing = kWriters;
      std::vector<Thread> threads;
      for (int writer = 0; writer < kWriters; ++writer) {
        threads.emplace_back("writer", [&] {
          for (int done = 0; done < kTransfers;) {
            const Bytes key = std::to_string(done % 5);
            Txn txn = db->begin();
            must(txn.put(db["a"], key, std::to_string(balance(txn, "a", key) + 1)));
            must(txn.put(db["b"], key, std::to_string(balance(txn, "b", key) - 1)));
            const Result<> committed = txn.commit();
            if (!committed) {
              ASSERT_EQ(committed.error().kind(), Error::Kind::kConflict);
            }
            done += committed.has_value();
          }
          --writing;
        });
      }
      for (int seen = 0; writing > 0 && !HasFailure();) {
        Txn snapshot = db->begin();
        EXPECT_EQ(total(snapshot, "a"), -total(snapshot, "b"));
        Txn latest = db->begin_with_isolation(kReadCommitted);
        const int before = std::exchange(seen, balance(latest, "a", "0"));
        EXPECT_GE(seen, before);
      }
      threads.clear();
      Txn txn = db->begin();
      EXPECT_EQ(total(txn, "a"), kWriters * kTransfers);
    }
  }
}

TEST_F(TxnTest, ListsTheKeysWrittenSinceAMomentOrSaysThatItCannot) {
  const auto written = [&](Txn txn, Moment since) -> std::optional<std::multiset<Bytes>> {
    std::multiset<Bytes> keys;
    if (!txn.keys_written_since(a, since, [&](ByteView key) { keys.emplace(key); })) return {};
    return keys;
  };
  ASSERT_OK(db.put("a", "before", "1"));
  const Moment first = db->begin().moment();
  ASSERT_OK(db.put("a", "k", "1"));
  ASSERT_OK(db.put("b", "elsewhere", "1"));
  ASSERT_OK(db.remove("a", "k"));
  ASSERT_OK(db.remove("a", "before"));
  Txn txn = db->begin();
  ASSERT_OK(txn.put(a, "own", "1"));
  ASSERT_OK(db.remove("a", "later"));
  EXPECT_EQ(written(std::move(txn), first), (std::multiset<Bytes>{"before", "k", "k"}));

  // The merge leaves no table to show that anything was ever written.
  const Moment second = db->begin().moment();
  ASSERT_OK(db->settle());
  EXPECT_EQ(written(db->begin(), first), std::nullopt);
  ASSERT_OK(db.put("a", "after", "1"));
  EXPECT_EQ(written(db->begin(), second), std::multiset<Bytes>{"after"});
}

TEST_F(TxnTest, TellsWhichKeysMayDifferFromAnotherMoment) {
  ASSERT_OK(db.put("a", "k", "1"));
  Txn before = db->begin();
  const Moment first = before.moment();
  ASSERT_OK(db.remove("a", "k"));
  ASSERT_OK(db.put("b", "quiet", "1"));
  Txn after = db->begin();
  EXPECT_TRUE(after.may_differ(a, first, "k"));
  EXPECT_TRUE(before.may_differ(a, after.moment(), "k"));
  EXPECT_FALSE(before.may_differ(a, first, "k"));
  EXPECT_FALSE(after.may_differ(a, first, "quiet"));
  ASSERT_OK(after.put(a, "quiet", "1"));
  EXPECT_TRUE(after.may_differ(a, first, "quiet"));

  // The merge leaves no table to show that the key was removed.
  ASSERT_OK(db->settle());
  EXPECT_TRUE(db->begin().may_differ(a, first, "k"));
  const Moment settled = db->begin().moment();
  ASSERT_OK(db.put("a", "later", "1"));
  EXPECT_FALSE(db->begin().may_differ(a, settled, "k"));
}

TEST_F(TxnTest, TellsWhichKeysMayDifferAlsoFromTables) {
  TestDb flushed(unified_options(disk, "flushed"));  // and not merged
  for (const char* key : {"changed", "removed", "quiet"}) ASSERT_OK(flushed.put("a", key, "1"));
  ASSERT_OK(flushed->settle());
  const Moment first = flushed->begin().moment();
  ASSERT_OK(flushed.put("a", "changed", "2"));
  ASSERT_OK(flushed.remove("a", "removed"));
  ASSERT_OK(flushed->settle());
  Txn txn = flushed->begin();
  EXPECT_TRUE(txn.may_differ(flushed["a"], first, "changed"));
  EXPECT_TRUE(txn.may_differ(flushed["a"], first, "removed"));
  EXPECT_FALSE(txn.may_differ(flushed["a"], first, "quiet"));
}

TEST_F(TxnTest, TellsWhetherWhatAThreadHasReadStillHolds) {
  for (const char* key : {"k", "r2", "r4", "unnoted"}) ASSERT_OK(db.put("a", key, "1"));
  const auto holds_after = [&](std::string_view family, std::string_view key) {
    DB::ReadLog reads(*db);
    Txn txn = db->begin();
    value_of(txn, a, "k");
    value_of(txn, a, "absent");
    rows_of(db->begin().new_iterator_bounded(a, Bound::included("r1"), Bound::excluded("r4")));
    reads.stop();
    value_of(txn, a, "unnoted");
    must(db.put(family, key, "2"));
    return reads.still_holds();
  };
  for (const char* key : {"k", "absent", "r1", "r3"}) EXPECT_FALSE(holds_after("a", key)) << key;
  for (const char* key : {"other", "r4", "r0", "unnoted"})
    EXPECT_TRUE(holds_after("a", key)) << key;
  EXPECT_TRUE(holds_after("b", "k"));

  {
    DB::ReadLog reads(*db);
    Txn txn = db->begin();
    ASSERT_TRUE(txn.keys_written_since(a, txn.moment(), [](ByteView) {}));
    reads.stop();
    ASSERT_OK(db.put("b", "k", "2"));
    EXPECT_TRUE(reads.still_holds());
    ASSERT_OK(db.put("a", "any", "2"));
    EXPECT_FALSE(reads.still_holds());
  }

  // Then nobody knows.
  DB::ReadLog reads(*db);
  Txn txn = db->begin();
  value_of(txn, a, "k");
  ASSERT_OK(db.put("a", "other", "3"));
  ASSERT_OK(db->settle());
  EXPECT_FALSE(reads.still_holds());
}

TEST_F(TxnTest, TellsWhetherOneOfManyRangesHasChanged) {
  Random random(test_seed());
  const auto random_key = [&] { return Bytes(1, static_cast<char>('a' + random.below(9))); };
  for (int round = 0; round < 300; ++round) {
    struct Range {
      Bound::Kind lower_kind, upper_kind;
      Bytes lower, upper;
    };
    std::vector<Range> ranges(random.between(1, 5));
    for (Range& range : ranges) {
      range = {static_cast<Bound::Kind>(!random.one_in(9) + random.below(2)),
               static_cast<Bound::Kind>(!random.one_in(9) + random.below(2)), random_key(),
               random_key()};
    }
    const auto read = [&](const Range& range) {
      return rows_of(db->begin().new_iterator_bounded(a, {range.lower_kind, range.lower},
                                                      {range.upper_kind, range.upper}));
    };
    DB::ReadLog reads(*db);
    for (const Range& range : ranges) read(range);
    reads.stop();
    const std::pair<Bytes, Bytes> written(random_key(), std::to_string(round));
    ASSERT_OK(db.put("a", written.first, written.second));
    const bool is_seen = std::ranges::any_of(
        ranges, [&](const Range& range) { return std::ranges::count(read(range), written) > 0; });
    ASSERT_EQ(reads.still_holds(), !is_seen);
  }
}

}  // namespace
}  // namespace kelbrant::rivize
