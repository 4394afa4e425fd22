// A disk that is nearly full, slow or failing, under writers and readers that never pause.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/random.h"
#include "base/testing/fault_file_system.h"
#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "rivize/table/manifest.h"
#include "rivize/testing/gate.h"
#include "rivize/testing/test_db.h"

namespace kelbrant::rivize {
namespace {

using namespace std::chrono_literals;

bool merges(std::string_view thread) { return thread == "vesk-compact" || thread == "vesk-merge"; }

class BusyDisk : public testing::Test {
 protected:
  size_t level0_tables() {
    const Manifest manifest = must(Manifest::load(disk, "db"));
    return std::ranges::count(manifest.column_families[0].tables, 0u, &SstMeta::level);
  }

  const uint64_t seed = test_seed();
  FaultFileSystem disk{seed};
  Options options = unified_options(disk);
};

TEST_F(BusyDisk, LiveRowsFillMostOfItWithoutAFailure) {
  constexpr uint64_t kCapacity = 24 << 20;
  constexpr size_t kValueSize = 400;
  disk.set_capacity(kCapacity);
  options.unified_write_buffer = 32 << 10;
  TestDb db(options);
  Random random(seed);
  uint64_t writes = 0;
  const auto put = [&](uint64_t row) -> Result<> {
    // On a busy machine, merges could fall behind by more than there is room for.
    if (++writes % 2000 == 0) TRY(db->settle());
    const Bytes key = fmt::format("{:016x}", Random(row).next());
    return db.put("a", key, Bytes(kValueSize, 'a' + random.below(26)));
  };
  uint64_t rows = 0;
  for (; rows * (16 + kValueSize) < kCapacity / 10 * 7; ++rows) ASSERT_OK(put(rows));
  for (uint64_t changes = rows / 4; changes > 0; --changes) ASSERT_OK(put(random.below(rows)));
  ASSERT_OK(db->settle());
  EXPECT_EQ(db->stats().last_failure, "");
  EXPECT_EQ(db.rows("a").size(), rows);
}

// The write buffer holds some twenty rows, so that without the throttle there would be a new table
// every few milliseconds.
TEST_F(BusyDisk, WritersWaitForSlowMergesButNotForFailedOnes) {
  std::atomic<int> reported = 0;
  options.unified_write_buffer = 16 << 10;
  options.on_failed_merge = [&](const Error&) { ++reported; };
  TestDb db(options);
  disk.before_each([](const FileOperation& operation) {
    if (operation.kind == FileOp::kRead && merges(current_thread_name())) {
      std::this_thread::sleep_for(20ms);
    }
  });
  std::atomic<bool> done = false;
  std::atomic<uint64_t> refused = 0;
  std::optional<Thread> writer(std::in_place, "writer", [&] {
    for (uint64_t row = 0; !done; ++row) {
      refused += !db.put("a", std::to_string(Random(row).next()), Bytes(700, 'v'));
    }
  });
  size_t most = 0;
  for (const auto end = std::chrono::steady_clock::now() + 2s;
       std::chrono::steady_clock::now() < end;) {
    most = std::max(most, level0_tables());
  }
  EXPECT_LT(most, 64u);

  disk.fail_always([](const FileOperation& operation) {
    return operation.kind == FileOp::kRead && merges(current_thread_name());
  });
  EXPECT_TRUE(eventually([&] { return level0_tables() > 100; }));
  EXPECT_EQ(db->stats().last_failure, "io error: Input/output error");
  EXPECT_GT(reported, 0);
  EXPECT_EQ(refused, 0u);

  db->close();
  done = true;
  writer.reset();
}

TEST_F(BusyDisk, WhoeverLetsGoOfReplacedTablesLastDoesNotDeleteThem) {
  options.unified_write_buffer = 4 << 10;
  TestDb db(options);
  const auto fill = [&](char filler) {
    for (int row = 0; row < 1000; ++row) {
      must(db.put("a", fmt::format("k{:04}", row), Bytes(600, filler)));
    }
    must(db->settle());
  };
  const auto files = [](FileSystem& from) { return names_in(from, "db/cf-a", ".klog"); };
  const auto listed = [](FileSystem& from) {
    return must(Manifest::load(from, "db")).column_families[0].tables.size();
  };
  fill('1');
  std::optional<Iterator> reader = db->begin().new_iterator(db["a"]);
  const size_t replaced = files(disk).size();
  ASSERT_GT(replaced, 100u);
  fill('2');
  fill('3');
  ASSERT_GT(files(disk).size(), listed(disk) + 50);

  Gate gate(disk, FaultFileSystem::on(FileOp::kRemove, ".klog"));
  reader.reset();  // would not return if it had to pass the gate
  gate.await_arrival();
  const auto killed = disk.copy_after_kill();
  EXPECT_GT(files(*killed).size(), listed(*killed));
  options.file_system = killed.get();
  {
    TestDb reopened(options);
    must(reopened->settle());
    EXPECT_EQ(files(*killed).size(), listed(*killed));
    EXPECT_EQ(reopened.rows("a").size(), 1000u);
  }

  gate.open();
  EXPECT_TRUE(eventually([&] { return files(disk).size() == listed(disk); }));
}

}  // namespace
}  // namespace kelbrant::rivize
