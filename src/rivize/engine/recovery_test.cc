#include <string>
#include <vector>

#include "base/testing/fault_file_system.h"
#include "rivize/engine/column_family.h"
#include "rivize/log/frame.h"
#include "rivize/table/manifest.h"
#include "rivize/testing/test_db.h"

namespace kelbrant::rivize {
namespace {

using testing::ElementsAre;

Bytes frame_of(const RecordRef& record, ByteView key_prefix = {}) {
  Bytes frame;
  FrameBuilder builder(frame);
  builder.add(record, key_prefix);
  builder.finish();
  return frame;
}

class RecoveryTest : public testing::Test {
 protected:
  void write_file(const std::string& path, ByteView content) {
    must(must(disk.open(path, OpenMode::kReplace))->write_at(0, content));
  }

  FaultFileSystem disk{test_seed()};
};

TEST_F(RecoveryTest, ReplaysLogsInTheOrderOfTheirNumbers) {
  TestDb(per_family_options(disk))->close();
  write_file("db/cf-a/wal-3.log", frame_of({"k", "newest", 9}) + frame_of({"gone", "v", 2}));
  write_file("db/cf-a/wal-9.log", "");
  write_file("db/cf-a/wal-10.log",
             frame_of({.key = "gone", .seq = 12, .tombstone = true}) + "torn");
  write_file("db/cf-a/wal-x.log", frame_of({"stray", "v", 1}));

  TestDb db(per_family_options(disk));
  EXPECT_EQ(db.rows("a"), (Rows{{"k", "newest"}}));
  ASSERT_OK(db.put("a", "gone", "back"));
  ASSERT_OK(db->settle());
  EXPECT_EQ(db.get("a", "gone"), "back");
  EXPECT_THAT(names_in(disk, "db/cf-a", ""), ElementsAre("1.klog", "wal-12.log", "wal-x.log"));
}

TEST_F(RecoveryTest, AnOldLogDoesNotHideWhatTheTablesHaveSince) {
  {
    TestDb db(unified_options(disk));
    ASSERT_OK(db.put("a", "k", "old"));
    ASSERT_OK(db.put("a", "k", "new"));
  }
  Bytes id;
  append_be(id, family_id("a"));
  write_file("db/unified-wal-0.log", frame_of({"k", "old", 1}, id) + frame_of({"short", "v", 1}) +
                                         frame_of({"k", "v", 1}, "no such family"));
  TestDb db(unified_options(disk));
  EXPECT_EQ(db.get("a", "k"), "new");
  EXPECT_EQ(db.rows("a"), (Rows{{"k", "new"}}));
}

TEST_F(RecoveryTest, RefusesNumbersThatWouldWrapAround) {
  TestDb(per_family_options(disk))->close();
  write_file("db/cf-a/wal-1.log", frame_of({"k", "v", kMaxSeq}));
  EXPECT_EQ(error_text(DB::open(per_family_options(disk))),
            "corruption: sequence number out of range");

  write_file("db/cf-a/wal-1.log", "");
  write_file("db/cf-a/wal-18446744073709551615.log", "");
  EXPECT_EQ(error_text(DB::open(per_family_options(disk))), "corruption: log number out of range");
}

TEST_F(RecoveryTest, CommitsInALogAreNotThrownAwayForWantOfAManifest) {
  for (const auto layout : {unified_options, per_family_options}) {
    FaultFileSystem original(test_seed());
    TestDb db(layout(original, "db"));
    ASSERT_OK(db.put("a", "k", "the only copy"));
    const auto left = original.kill();
    ASSERT_OK(left->remove("db/MANIFEST"));
    EXPECT_EQ(error_text(DB::open(layout(*left, "db"))),
              "corruption: db holds logs but no MANIFEST");
  }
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

TEST_F(RecoveryTest, RefusesTheOtherLayout) {
  TestDb(per_family_options(disk))->close();
  EXPECT_EQ(
      error_text(DB::open(unified_options(disk))),
      "invalid arguments: WAL layout mismatch: database is PerColumnFamily, requested Unified");
}

}  // namespace
}  // namespace kelbrant::rivize
