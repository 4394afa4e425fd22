#include <string>
#include <vector>

#include "base/testing/fault_file_system.h"
#include "rivize/common/fnv.h"
#include "rivize/log/frame.h"
#include "rivize/table/manifest.h"
#include "rivize/testing/test_db.h"

namespace kelbrant::rivize {
namespace {

using testing::ElementsAre;

// As it is in a family's own log.
Bytes frame_without_id(const RecordRef& record, ByteView key_prefix = {}) {
  Bytes frame;
  FrameBuilder builder(frame);
  builder.add(record, key_prefix);
  builder.finish();
  return frame;
}

// Of the family "a", unless the prefix of its key says otherwise.
Bytes frame_of(const RecordRef& record, Bytes key_prefix = {}) {
  if (key_prefix.empty()) append_be(key_prefix, fnv_hash("a"));
  return frame_without_id(record, key_prefix);
}

class RecoveryTest : public testing::Test {
 protected:
  void write_file(const std::string& path, ByteView content) {
    must(must(disk.open(path, OpenMode::kReplace))->write_at(0, content));
  }

  FaultFileSystem disk{test_seed()};
};

TEST_F(RecoveryTest, ReplaysLogsInTheOrderOfTheirNumbers) {
  TestDb(unified_options(disk))->close();
  write_file("db/unified-wal-3.log", frame_of({"k", "old", 1}) + frame_of({"gone", "v", 2}));
  write_file("db/unified-wal-9.log", "");
  write_file(
      "db/unified-wal-10.log",
      frame_of({"k", "new", 3}) + frame_of({.key = "gone", .seq = 4, .tombstone = true}) + "torn");
  write_file("db/unified-wal-x.log", frame_of({"stray", "v", 5}));

  TestDb db(unified_options(disk));
  EXPECT_EQ(db.rows("a"), (Rows{{"k", "new"}}));
  ASSERT_OK(db.put("a", "gone", "back"));
  ASSERT_OK(db->settle());
  EXPECT_EQ(db.get("a", "gone"), "back");
  EXPECT_THAT(names_in(disk, "db", ".log"), ElementsAre("unified-wal-12.log", "unified-wal-x.log"));
}

TEST_F(RecoveryTest, AnOldLogBringsNothingBackThatWasReplacedOrDeletedSince) {
  {
    TestDb db(unified_options(disk), {.l0_compaction_trigger = 1});
    ASSERT_OK(db.put("a", "k", "old"));
    ASSERT_OK(db.put("a", "k", "new"));
    ASSERT_OK(db.put("a", "gone", "v"));
    ASSERT_OK(db.remove("a", "gone"));
    ASSERT_OK(db->settle());  // which also drops the tombstone
  }
  write_file("db/unified-wal-0.log", frame_of({"k", "old", 1}) + frame_of({"gone", "v", 3}) +
                                         frame_of({"", "v", 5}, "short") +
                                         frame_of({"k", "v", 6}, "no such family"));
  TestDb db(unified_options(disk));
  EXPECT_EQ(db.get("a", "k"), "new");
  EXPECT_EQ(db.rows("a"), (Rows{{"k", "new"}}));
}

TEST_F(RecoveryTest, NorDoesTheLogOfOneFamily) {
  {
    TestDb db(per_family_options(disk), {.l0_compaction_trigger = 1});
    ASSERT_OK(db.put("b", "k", "v"));
    ASSERT_OK(db.put("a", "gone", "v"));
    ASSERT_OK(db.remove("a", "gone"));
    ASSERT_OK(db->settle());
  }
  write_file("db/cf-a/wal-0.log",
             frame_without_id({"gone", "v", 2}) + frame_without_id({"k", "v", 7}));
  TestDb db(per_family_options(disk));
  EXPECT_EQ(db.rows("a"), (Rows{{"k", "v"}}));
  EXPECT_EQ(db.rows("b"), (Rows{{"k", "v"}}));
}

// As older versions left them: stripes, numbers in no order, and a MANIFEST that does not tell what
// was flushed.
TEST_F(RecoveryTest, AdoptsLogsThatAreInNoOrder) {
  {
    TestDb db(per_family_options(disk));
    ASSERT_OK(db.put("a", "flushed", "old"));
    ASSERT_OK(db.put("a", "flushed", "new"));
  }
  Manifest manifest = must(Manifest::load(disk, "db"));
  for (CfManifest& family : manifest.column_families) family.flushed_seq.reset();
  manifest.last_seq = 1;
  ASSERT_OK(manifest.save(disk, "db"));
  write_file("db/cf-a/wal-3.log", frame_without_id({"k", "newest", 9}) +
                                      frame_without_id({"gone", "v", 4}) +
                                      frame_without_id({"flushed", "old", 1}));
  write_file("db/cf-a/wal-3.log.s1", frame_without_id({"k", "older", 5}) + "torn");
  write_file("db/cf-a/wal-10.log", "");
  write_file("db/cf-a/wal-10.log.s3",
             frame_without_id({.key = "gone", .seq = 12, .tombstone = true}));
  write_file("db/cf-a/wal-11.log.s1", frame_without_id({"flushed", "before its log went", 13}));
  write_file("db/cf-a/wal-x.log", frame_without_id({"stray", "v", 14}));

  const Rows rows = {{"flushed", "new"}, {"k", "newest"}};
  Options reading = per_family_options(disk);
  reading.read_only = true;
  EXPECT_EQ(TestDb(reading).rows("a"), rows);
  for (int life = 0; life < 2; ++life) {
    TestDb db(per_family_options(disk));
    EXPECT_EQ(db.rows("a"), rows);
    ASSERT_OK(db.put("a", "gone", "back"));
    EXPECT_EQ(db.get("a", "gone"), "back");
    ASSERT_OK(db.remove("a", "gone"));
    ASSERT_OK(db->settle());
    EXPECT_EQ(names_in(disk, "db/cf-a", ".log").size(), 2u);  // that and the stray one
    EXPECT_THAT(names_in(disk, "db/cf-a", ".s1"), testing::IsEmpty());
  }
}

// Else the next open would take what is in the log for newer than the tables.
TEST_F(RecoveryTest, OpensOnlyOnceAllAdoptedLogsAreGone) {
  {
    TestDb db(per_family_options(disk));
    ASSERT_OK(db.put("b", "k", "old"));
    ASSERT_OK(db.put("b", "k", "new"));
  }
  Manifest manifest = must(Manifest::load(disk, "db"));
  for (CfManifest& family : manifest.column_families) family.flushed_seq.reset();
  ASSERT_OK(manifest.save(disk, "db"));
  write_file("db/cf-b/wal-3.log", frame_without_id({"k", "old", 1}));
  disk.fail_always(FaultFileSystem::on(FileOp::kRemove, "cf-b/wal-3"));
  EXPECT_EQ(error_text(DB::open(per_family_options(disk))), "io error: Input/output error");
  disk.stop_failing();
  EXPECT_EQ(TestDb(per_family_options(disk)).get("b", "k"), "new");
}

TEST_F(RecoveryTest, MigratesAllRowsAndThenRefusesTheOtherLayout) {
  TestDb old(per_family_options(disk));
  ASSERT_OK(old.put("a", "flushed", "1"));
  ASSERT_OK(old->settle());
  ASSERT_OK(old.put("a", "logged", "2"));
  ASSERT_OK(old.put("b", "logged", "3"));
  const auto left = disk.kill();

  Options options = unified_options(*left);
  EXPECT_EQ(
      error_text(DB::open(options)),
      "invalid arguments: WAL layout mismatch: database is PerColumnFamily, requested Unified");
  options.migrate_to_unified = true;
  left->fail_once(FaultFileSystem::on(FileOp::kRemove, "cf-b/wal-"));
  EXPECT_EQ(error_text(DB::open(options)), "io error: Input/output error");

  TestDb db(options);
  EXPECT_EQ(db.rows("a"), (Rows{{"flushed", "1"}, {"logged", "2"}}));
  EXPECT_EQ(db.rows("b"), (Rows{{"logged", "3"}}));
  for (const char* dir : {"db/cf-a", "db/cf-b", "db/cf-c"}) {
    EXPECT_THAT(names_in(*left, dir, ".log"), testing::IsEmpty());
  }
  const auto migrated = left->kill();
  EXPECT_EQ(
      error_text(DB::open(per_family_options(*migrated))),
      "invalid arguments: WAL layout mismatch: database is Unified, requested PerColumnFamily");
}

TEST_F(RecoveryTest, RefusesNumbersThatWouldWrapAround) {
  Options options = unified_options(disk);
  options.accept_gaps = true;
  TestDb(options)->close();
  write_file("db/unified-wal-1.log", frame_of({"k", "v", kMaxSeq}));
  EXPECT_EQ(error_text(DB::open(options)), "corruption: sequence number out of range");

  write_file("db/unified-wal-1.log", "");
  write_file("db/unified-wal-18446744073709551615.log", "");
  EXPECT_EQ(error_text(DB::open(options)), "corruption: log number out of range");
}

TEST_F(RecoveryTest, CommitsInALogAreNotThrownAwayForWantOfAManifest) {
  TestDb db(unified_options(disk));
  ASSERT_OK(db.put("a", "k", "the only copy"));
  const auto left = disk.kill();
  ASSERT_OK(left->remove("db/MANIFEST"));
  EXPECT_EQ(error_text(DB::open(unified_options(*left))),
            "invalid database: db holds logs but no MANIFEST");
}

TEST_F(RecoveryTest, WhatAFailedSyncLeftInThePageCacheIsWrittenAgain) {
  TestDb first(unified_options(disk));
  ASSERT_OK(first.put("a", "1", "v"));
  disk.fail_once(FaultFileSystem::on(FileOp::kSync, ".log"));
  EXPECT_EQ(error_text(first->sync_wal()), "io error: Input/output error");
  first->close();

  TestDb second(unified_options(disk));
  ASSERT_OK(second.put("a", "2", "v"));
  ASSERT_OK(second->sync_wal());
  const auto after_cut = disk.copy_after_power_cut();
  EXPECT_EQ(TestDb(unified_options(*after_cut)).rows("a"), (Rows{{"1", "v"}, {"2", "v"}}));
}

TEST_F(RecoveryTest, WhatAnOpenDidNotShowHidesNoLaterCommit) {
  TestDb first(unified_options(disk));
  ASSERT_OK(first.put("a", "1", "v"));
  ASSERT_OK(first.put("a", "2", "v"));
  const auto garbled = disk.kill();
  const std::string log = "db/unified-wal-0.log";
  const uint64_t last_byte = must(garbled->stat(log)).size - 1;
  const auto write_last_byte = [&](FileSystem& files, ByteView byte) {
    must(must(files.open(log, OpenMode::kUpdate))->write_at(last_byte, byte));
  };
  write_last_byte(*garbled, "?");
  TestDb second(unified_options(*garbled));
  ASSERT_OK(second.put("a", "3", "v"));
  ASSERT_OK(second.put("a", "4", "v"));

  const auto sound = garbled->kill();
  write_last_byte(*sound, "v");
  TestDb third(unified_options(*sound));
  EXPECT_EQ(third.rows("a"), (Rows{{"1", "v"}, {"3", "v"}, {"4", "v"}}));
  EXPECT_TRUE(third->may_lack_commits());
}

TEST_F(RecoveryTest, ADamagedLogIsForgottenOnceItIsFlushed) {
  TestDb(unified_options(disk))->close();
  write_file("db/unified-wal-9.log", frame_of({"k", "v", 1}) + "torn");
  TestDb db(unified_options(disk));
  EXPECT_TRUE(db->may_lack_commits());
  ASSERT_OK(db->settle());
  const auto left = disk.cut_power(PowerLoss::kEverything);
  EXPECT_FALSE(TestDb(unified_options(*left))->may_lack_commits());
}

// What three processes leave that are killed after one commit each.
std::unique_ptr<FaultFileSystem> three_killed_lives() {
  auto lives = std::make_unique<FaultFileSystem>(test_seed());
  for (const char* key : {"1", "2", "3"}) {
    std::unique_ptr<FaultFileSystem> left;
    {
      TestDb db(unified_options(*lives));
      must(db.put("a", key, "v"));
      must(db->create_column_families({{key, {}}}));  // saves the MANIFEST
      left = lives->kill();
    }
    lives = std::move(left);
  }
  return lives;
}

TEST_F(RecoveryTest, OnlyTheNewestCommitsMayBeMissing) {
  const auto lives = three_killed_lives();
  for (const char* damaged : {"db/unified-wal-0.log", "db/unified-wal-1.log"}) {
    const auto copy = lives->copy_after_kill();
    must(must(copy->open(damaged, OpenMode::kUpdate))->write_at(9, "?"));
    for (int open = 0; open < 2; ++open) {
      EXPECT_EQ(error_text(DB::open(unified_options(*copy))),
                "corruption: commits are missing from the middle of the log");
      (void)copy->remove(damaged);
    }
  }
  ASSERT_OK(lives->remove("db/unified-wal-2.log"));
  EXPECT_EQ(TestDb(unified_options(*lives)).rows("a"), (Rows{{"1", "v"}, {"2", "v"}}));
}

TEST_F(RecoveryTest, OpensALogWithGapsForWhoeverAcceptsThem) {
  const auto lives = three_killed_lives();
  ASSERT_OK(lives->remove("db/unified-wal-1.log"));
  Options options = unified_options(*lives);
  options.accept_gaps = true;
  TestDb db(options);
  EXPECT_EQ(db.rows("a"), (Rows{{"1", "v"}, {"3", "v"}}));
  EXPECT_TRUE(db->may_lack_commits());
}

TEST_F(RecoveryTest, ManyKillsLeaveFewLogs) {
  auto lives = disk.copy_after_kill();
  for (int life = 0; life < 40; ++life) {
    std::unique_ptr<FaultFileSystem> left;
    {
      TestDb db(unified_options(*lives));
      ASSERT_OK(db.put("a", std::to_string(life), "v"));
      EXPECT_TRUE(eventually([&] { return names_in(*lives, "db", ".log").size() <= 17; }));
      left = lives->kill();
    }
    lives = std::move(left);
  }
  EXPECT_EQ(TestDb(unified_options(*lives)).rows("a").size(), 40u);
}

TEST_F(RecoveryTest, AnOpenThatCannotSeeAllLogsFailsAndHoldsNothing) {
  TestDb(unified_options(disk))->close();
  for (const auto& failure : {FaultFileSystem::on(FileOp::kList, "db"),
                              FaultFileSystem::on(FileOp::kOpen, "wal-0.log")}) {
    disk.fail_always(failure);
    EXPECT_EQ(error_text(DB::open(unified_options(disk))), "io error: Input/output error");
    EXPECT_EQ(disk.open_files(), 0u);
    disk.stop_failing();
  }
}

TEST_F(RecoveryTest, AnOpenReadsOnceMoreWhatTheDiskRefuses) {
  TestDb db(unified_options(disk));
  ASSERT_OK(db.put("a", "k", "v"));
  for (const char* file : {"MANIFEST", ".log"}) {
    const auto left = disk.copy_after_kill();
    left->fail_once(FaultFileSystem::on(FileOp::kRead, file));
    EXPECT_EQ(TestDb(unified_options(*left)).get("a", "k"), "v");
    EXPECT_EQ(left->injected_failures(), 1);
  }
}

}  // namespace
}  // namespace kelbrant::rivize
