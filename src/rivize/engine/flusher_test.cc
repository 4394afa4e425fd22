#include <atomic>
#include <string>

#include "base/testing/fault_file_system.h"
#include "base/threads/thread.h"
#include "rivize/testing/gate.h"
#include "rivize/testing/test_db.h"

namespace kelbrant::rivize {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class FlushTest : public testing::Test {
 protected:
  // Every commit is flushed on its own, and every table merged to the bottom at once.
  TestDb open(uint64_t max_unflushed = 6) {
    Options options = unified_options(disk);
    options.unified_write_buffer = 1;
    options.max_unified_immutables = max_unflushed;
    return TestDb(options, {.level_fanout = 1 << 20, .l0_compaction_trigger = 1});
  }

  FaultFileSystem disk{test_seed()};
};

TEST_F(FlushTest, ANewerMemtableDoesNotOvertakeAnOlderOne) {
  TestDb db = open();
  Gate older(disk, FaultFileSystem::on(FileOp::kWrite, ".klog"));
  ASSERT_OK(db.put("a", "k", "v"));
  older.await_arrival();
  std::atomic<bool> newer_written = false;
  disk.after_each([&](const FileOperation& operation) {
    if (operation.kind == FileOp::kSyncDir && operation.path == "db/cf-a") newer_written = true;
  });
  ASSERT_OK(db.remove("a", "k"));
  ASSERT_TRUE(eventually([&] { return newer_written.load(); }));

  // Time enough for the tombstone to be installed and merged away, if it could.
  EXPECT_FALSE(eventually([&] { return db->stats().tables != 0 || !disk.stat("db/cf-a/2.klog"); },
                          std::chrono::milliseconds(100)));
  EXPECT_EQ(names_in(disk, "db", ".log").size(), 3u);
  EXPECT_EQ(TestDb(unified_options(*disk.copy_after_power_cut())).get("a", "k"), kAbsent);
  EXPECT_EQ(db.get("a", "k"), kAbsent);

  older.open();
  ASSERT_OK(db->settle());
  EXPECT_EQ(db.get("a", "k"), kAbsent);
  db->close();
  EXPECT_EQ(open().get("a", "k"), kAbsent);
}

TEST_F(FlushTest, CommitsWaitForTheFlusherOrForItsFailure) {
  const std::string poisoned =
      "poisoned (fail-stop after durability failure): unified flush failed: "
      "io error: Input/output error";
  TestDb db = open(/*max_unflushed=*/0);
  for (const bool fails : {false, true}) {
    Gate flush(disk, FaultFileSystem::on(FileOp::kSync, ".klog"));
    ASSERT_OK(db.put("a", "first", "v"));
    flush.await_arrival();
    std::atomic<bool> returned = false;
    Thread stalled("stalled", [&] {
      EXPECT_EQ(error_text(db.put("a", "second", "v")), fails ? poisoned : kNoError);
      returned = true;
    });
    EXPECT_FALSE(eventually([&] { return returned.load(); }, std::chrono::milliseconds(50)));
    if (fails) disk.fail_always(FaultFileSystem::on(FileOp::kSync, ".klog"));
    flush.open();
    stalled.join();
    EXPECT_EQ(error_text(db->settle()), fails ? poisoned : kNoError);
  }
}

TEST_F(FlushTest, TheTablesOfOneGenerationEnterTogetherOrNotAtAll) {
  TestDb db = open();
  Gate second_table(disk, FaultFileSystem::on(FileOp::kOpen, "cf-b/"));
  disk.fail_once(FaultFileSystem::on(FileOp::kWrite, "cf-b/"));
  Txn txn = db->begin();
  ASSERT_OK(txn.put(db["a"], "k", "1"));
  ASSERT_OK(txn.put(db["b"], "k", "2"));
  ASSERT_OK(txn.commit());
  second_table.await_arrival();
  ASSERT_OK(db.put("c", "k", "3"));
  second_table.open();
  db->close();

  EXPECT_EQ(db->stats().tables, 0u);
  for (const char* dir : {"db/cf-a", "db/cf-b", "db/cf-c"}) {
    EXPECT_THAT(names_in(disk, dir, ""), IsEmpty());
  }
  TestDb reopened = open();
  for (TestDb* reader : {&db, &reopened}) {
    EXPECT_EQ(reader->get("a", "k") + reader->get("b", "k") + reader->get("c", "k"), "123");
  }
}

TEST_F(FlushTest, ALogThatWillNotGoIsReportedAndRemovedByALaterOpen) {
  TestDb db = open();
  disk.fail_always(FaultFileSystem::on(FileOp::kRemove, "wal-0.log"));
  ASSERT_OK(db.put("a", "k", "v"));
  EXPECT_EQ(error_text(db->settle()), "io error: Input/output error");
  EXPECT_EQ(db->stats().tables, 1u);
  ASSERT_OK(db.remove("a", "k"));
  EXPECT_EQ(error_text(db->settle()), "io error: Input/output error");
  EXPECT_THAT(names_in(disk, "db", ".log"), ElementsAre("unified-wal-0.log", "unified-wal-2.log"));

  const auto left = disk.kill();
  TestDb reopened(unified_options(*left));
  EXPECT_EQ(reopened.get("a", "k"), kAbsent);
  ASSERT_OK(reopened->settle());
  EXPECT_THAT(names_in(*left, "db", ".log"), ElementsAre("unified-wal-4.log"));
}

}  // namespace
}  // namespace kelbrant::rivize
