// After any crash or disk failure, recovery finds an unbroken prefix of the commits, each of them
// whole, and none is missing that had to be durable.

#include <array>
#include <atomic>
#include <chrono>
#include <mutex>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include <fmt/core.h>

#include "base/testing/child_process.h"
#include "base/testing/fault_file_system.h"
#include "base/threads/thread.h"
#include "rivize/table/manifest.h"
#include "rivize/testing/test_db.h"

namespace kelbrant::rivize {
namespace {

constexpr const char* kFamilies[] = {"a", "b", "c"};
constexpr uint64_t kRowsKept = 8;

// Buffers so small that every few commits flush, and every other flush merges. The tables of the
// unified layout are smaller still, so most merges below level 0 take only some of a level's.
Options restless(Options options, SyncMode mode) {
  options.unified_sync_mode = mode;
  options.unified_sync_interval = std::chrono::milliseconds(1);
  options.unified_write_buffer = options.unified_memtable ? 12 << 10 : 4 << 10;
  options.max_unified_immutables = 2;
  options.flush_threads = 2;
  return options;
}

Result<TestDb> open_restless(const Options& options) {
  return TestDb::open(options, {.write_buffer_size = options.unified_memtable ? 512u : 4u << 10,
                                .level_fanout = 2,
                                .l0_compaction_trigger = 2});
}

Bytes row_key(uint64_t number) { return fmt::format("row-{:08}", number); }

// Some go to the value log, and frames lie across pages.
Bytes row_value(uint64_t number) { return Bytes(number * 331 % 1500, 'a' + number % 26); }

// Commit n sets the counter, adds row n and deletes an older row, in every family.
Result<> commit_number(TestDb& db, uint64_t number) {
  Txn txn = db->begin();
  for (const char* family : kFamilies) {
    TRY(txn.put(db[family], "counter", std::to_string(number)));
    TRY(txn.put(db[family], row_key(number), row_value(number)));
    if (number > kRowsKept) TRY(txn.remove(db[family], row_key(number - kRowsKept)));
  }
  return txn.commit();
}

Rows rows_after(uint64_t commits) {
  if (commits == 0) return {};
  Rows rows = {{"counter", std::to_string(commits)}};
  for (uint64_t number = std::max(commits, kRowsKept) - kRowsKept + 1; number <= commits;
       ++number) {
    rows.emplace_back(row_key(number), row_value(number));
  }
  return rows;
}

uint64_t counter_in(TestDb& db, std::string_view family, ByteView key = "counter") {
  const Bytes counter = db.get(family, key);
  return counter == kAbsent ? 0 : std::stoull(counter);
}

// Returns how many commits there are. Only the unified layout keeps the families in step.
uint64_t expect_history(TestDb& db, const Options& options, uint64_t promised) {
  const uint64_t commits = counter_in(db, "a");
  for (const char* family : kFamilies) {
    const uint64_t here = options.unified_memtable ? commits : counter_in(db, family);
    EXPECT_GE(here, promised) << family;
    EXPECT_TRUE(db.rows(family) == rows_after(here)) << family << " after " << here;
  }
  return commits;
}

uint64_t expect_recovers(Options options, FileSystem& disk, uint64_t promised) {
  options.file_system = &disk;
  Result<TestDb> db = open_restless(options);
  EXPECT_OK(db);
  return db ? expect_history(*db, options, promised) : 0;
}

using Layout = Options (*)(FileSystem&, std::string);

CHILD_MAIN(count_until_killed) {
  const Layout layout = args[1] == "unified" ? unified_options : per_family_options;
  TestDb db = must(open_restless(restless(layout(FileSystem::real(), args[0]), SyncMode::kNone)));
  // Where each family has its own log, only some may have the last commit. So it is repeated.
  const uint64_t last = std::min({counter_in(db, "a"), counter_in(db, "b"), counter_in(db, "c")});
  for (uint64_t number = last + 1;; ++number) {
    must(commit_number(db, number));
    report_line(std::to_string(number));
  }
}

class CrashInEachLayout : public testing::TestWithParam<std::string> {};

INSTANTIATE_TEST_SUITE_P(, CrashInEachLayout, testing::Values("unified", "per_family"),
                         [](const auto& info) { return info.param; });

TEST_P(CrashInEachLayout, AKilledProcessLosesNoAcknowledgedCommit) {
  const TempDir dir;
  Random random(test_seed());
  const Layout layout = GetParam() == "unified" ? unified_options : per_family_options;
  Options options = restless(layout(FileSystem::real(), dir.path()), SyncMode::kNone);
  // Read-only, so that the next child has to recover from the kill by itself.
  options.read_only = true;
  for (int life = 0; life < 15 && !HasFailure(); ++life) {
    ChildProcess child = ChildProcess::call("count_until_killed", {dir.path(), GetParam()});
    std::optional<std::string> acknowledged;
    for (uint64_t lines = random.between(1, 40); lines > 0; --lines) {
      ASSERT_TRUE(acknowledged = child.read_line());
    }
    ASSERT_EQ(child.kill(), 137);
    while (auto line = child.read_line()) acknowledged = line;
    const uint64_t promised = std::stoull(*acknowledged);
    EXPECT_LE(expect_recovers(options, FileSystem::real(), promised), promised + 1);
  }
}

class CrashInEachMode : public testing::TestWithParam<std::tuple<Layout, SyncMode>> {
 protected:
  static Options options_on(FileSystem& disk) {
    return restless(std::get<Layout>(GetParam())(disk, "db"), std::get<SyncMode>(GetParam()));
  }
  static bool syncs_each_commit() { return std::get<SyncMode>(GetParam()) == SyncMode::kFull; }
};

INSTANTIATE_TEST_SUITE_P(, CrashInEachMode,
                         testing::Values(std::tuple(&unified_options, SyncMode::kNone),
                                         std::tuple(&unified_options, SyncMode::kFull),
                                         std::tuple(&unified_options, SyncMode::kInterval),
                                         std::tuple(&per_family_options, SyncMode::kNone),
                                         std::tuple(&per_family_options, SyncMode::kFull)),
                         [](const auto& info) {
                           const bool unified = std::get<Layout>(info.param) == unified_options;
                           return fmt::format("{}{}", unified ? "Unified" : "PerFamily",
                                              sync_mode_name(std::get<SyncMode>(info.param)));
                         });

TEST_P(CrashInEachMode, ThePowerIsCutAfterEveryFileOperation) {
  FaultFileSystem disk(test_seed());
  const Options options = options_on(disk);
  std::atomic<uint64_t> acknowledged = 0;
  std::atomic<uint64_t> durable = 0;
  disk.after_each([&](const FileOperation& operation) {
    if (!operation.changes_disk() || HasFailure()) return;
    SCOPED_TRACE(fmt::format("after operation {} on {}", operation.number, operation.path));
    const uint64_t survives_kill = acknowledged;
    const uint64_t survives_cut = durable;
    expect_recovers(options, *disk.copy_after_kill(), survives_kill);
    for (const PowerLoss loss : {PowerLoss::kNamesAndSomePages, PowerLoss::kSomeOfEach}) {
      expect_recovers(options, *disk.copy_after_power_cut(loss), survives_cut);
    }
  });

  TestDb db = must(open_restless(options));
  for (uint64_t number = 1; number <= 24; ++number) {
    ASSERT_OK(commit_number(db, number));
    acknowledged = number;
    if (number % 10 == 0) {
      ASSERT_OK(db->sync_wal());
    }
    if (number % 10 == 0 || syncs_each_commit()) durable = number;
  }
  db->close();
  expect_recovers(options, *disk.copy_after_power_cut(PowerLoss::kEverything), acknowledged);
}

// Both from the other layout and from a MANIFEST that does not tell what is flushed.
TEST(Crash, AMigrationThatIsCutShortBeginsAgain) {
  constexpr uint64_t kCommits = 20;
  FaultFileSystem disk(test_seed());
  Options old = per_family_options(disk);
  old.unified_sync_mode = SyncMode::kFull;
  TestDb db(old, {.l0_compaction_trigger = 1});
  for (uint64_t number = 1; number <= kCommits; ++number) {
    ASSERT_OK(commit_number(db, number));
    if (number == kCommits / 2) must(db->settle());
  }

  for (const bool tells_what_is_flushed : {true, false}) {
    const auto left = disk.copy_after_kill();
    Manifest manifest = must(Manifest::load(*left, "db"));
    for (CfManifest& family : manifest.column_families) {
      if (!tells_what_is_flushed) family.flushed_seq.reset();
    }
    must(manifest.save(*left, "db"));

    Options options = unified_options(*left);
    options.migrate_to_unified = true;
    left->after_each([&](const FileOperation& operation) {
      if (!operation.changes_disk() || HasFailure()) return;
      SCOPED_TRACE(fmt::format("after operation {} on {}", operation.number, operation.path));
      const auto after = left->copy_after_power_cut(PowerLoss::kSomeOfEach);
      EXPECT_EQ(expect_recovers(options, *after, kCommits), kCommits);
    });
    TestDb migrated = must(open_restless(options));
    EXPECT_EQ(expect_history(migrated, options, kCommits), kCommits);
  }
}

// Deferred commits are safe once a later call has written them to the log. Until then any may be
// lost, but none from the middle, whether a write fails, a log is rotated or the process dies.
TEST_P(CrashInEachMode, DeferredCommitsKeepTheirPlaceInTheLog) {
  Random random(test_seed());
  FaultFileSystem disk(random.next());
  const Options options = options_on(disk);
  TestDb db = must(open_restless(options));
  uint64_t committed = 0;
  uint64_t promised = 0;
  for (int step = 0; step < 300 && !HasFailure(); ++step) {
    // In the other layout, a write that fails between two families poisons.
    if (options.unified_memtable && random.one_in(8)) {
      disk.fail_once(FaultFileSystem::on(FileOp::kWrite, ".log"));
    }
    const uint64_t choice = random.below(8);
    if (choice == 0) {
      if (db->write_deferred()) promised = committed;
    } else if (choice == 1) {
      if (commit_number(db, committed + 1)) promised = ++committed;
    } else if (choice == 2) {
      if (!db->sync_wal()) continue;
      promised = committed;
      expect_recovers(options, *disk.copy_after_power_cut(), promised);
    } else {
      const DB::Deferral deferral(*db);
      committed += commit_number(db, committed + 1).has_value();
      if (syncs_each_commit()) promised = committed;
    }
    EXPECT_EQ(expect_history(db, options, committed), committed);
    EXPECT_LE(expect_recovers(options, *disk.copy_after_kill(), promised), committed);
  }
}

// Each life ends after any of its file operations, those of its recovery included, and often meets
// a failure before that. Whatever a writable open shows is durable from then on, though a killed
// process or a failed sync left it only in the page cache; and what it does not show stays away.
TEST(Crash, FailuresKillsAndPowerCutsFollowEachOther) {
  Random random(test_seed());
  auto disk = std::make_unique<FaultFileSystem>(random.next());
  uint64_t promised = 0;
  uint64_t durable = 0;
  uint64_t attempted = 0;
  uint64_t found = 0;
  for (int life = 0; life < 500 && !HasFailure(); ++life) {
    const SyncMode mode = random.one_in(2) ? SyncMode::kFull : SyncMode::kNone;
    const Options options = restless(unified_options(*disk), mode);
    const bool cuts_power = random.one_in(2);
    std::unique_ptr<FaultFileSystem> next;
    std::once_flag ended;
    const auto end_life = [&] {
      std::call_once(ended, [&] {
        next = cuts_power ? disk->cut_power(PowerLoss::kSomeOfEach) : disk->kill();
      });
    };
    disk->after_each([&, last = random.between(1, 300)](const FileOperation& operation) {
      if (operation.number == last) end_life();
    });
    if (random.one_in(4)) disk->fail_nth(random.between(1, 200));

    if (Result<TestDb> db = open_restless(options)) {
      uint64_t number = promised = durable = attempted = found;
      for (uint64_t commits = random.below(8); commits > 0; --commits) {
        if (random.one_in(10)) disk->fail_once(FaultFileSystem::on(FileOp::kSync, ".log"));
        attempted = number + 1;
        if (commit_number(*db, attempted)) promised = ++number;
        if (mode == SyncMode::kFull) durable = promised;
      }
      if (!random.one_in(5)) end_life();
    }
    end_life();
    disk = std::move(next);
    if (cuts_power) promised = durable;
    found = expect_recovers(options, *disk->copy_after_kill(), promised);
    EXPECT_LE(found, attempted);
  }
}

Result<> add_one(TestDb& db, ByteView counter) {
  Txn txn = db->begin();
  const uint64_t next = std::stoull(Bytes(TRY(txn.find(db["a"], counter)).value_or("0"))) + 1;
  for (const char* family : kFamilies) {
    TRY(txn.put(db[family], counter, std::to_string(next) + row_value(next)));
  }
  return txn.commit();
}

// Commits of several threads share their write and their sync, and the failures of both. Two
// threads work on each counter, so some of a group lose to others in it.
TEST(Crash, GroupsOfCommitsMeetFailuresAndPowerCuts) {
  constexpr size_t kCounters = 3;
  Random random(test_seed());
  for (int life = 0; life < 60 && !HasFailure(); ++life) {
    const auto mode = static_cast<SyncMode>(random.below(3));
    std::array<std::atomic<uint64_t>, kCounters> acknowledged = {};
    std::array<uint64_t, kCounters> promised = {};
    FaultFileSystem disk(random.next());
    std::unique_ptr<FaultFileSystem> left;
    std::once_flag cut;
    const auto cut_power = [&] {
      std::call_once(cut, [&] {
        if (mode == SyncMode::kFull) std::ranges::copy(acknowledged, promised.begin());
        left = disk.copy_after_power_cut(PowerLoss::kSomeOfEach);
      });
    };

    TestDb db = must(open_restless(restless(unified_options(disk), mode)));
    disk.after_each([&, last = disk.operations() + random.between(1, 600)](const auto& operation) {
      if (operation.number == last) cut_power();
      std::this_thread::yield();
    });
    if (random.one_in(2)) disk.fail_nth(random.between(1, 400));
    disk.fail_always([count = 0](const FileOperation& operation) mutable {
      return operation.kind == FileOp::kWrite && operation.path.ends_with(".log") &&
             ++count % 10 == 0;
    });
    std::vector<Thread> writers;
    for (size_t writer = 0; writer < 2 * kCounters; ++writer) {
      writers.emplace_back("writer", [&, counter = writer % kCounters] {
        for (int attempt = 0; attempt < 40; ++attempt) {
          acknowledged[counter] += add_one(db, row_key(counter)).has_value();
        }
      });
    }
    writers.clear();
    disk.stop_failing();
    cut_power();

    TestDb recovered = must(open_restless(restless(unified_options(*left), mode)));
    for (size_t counter = 0; counter < kCounters; ++counter) {
      const uint64_t found = counter_in(recovered, "a", row_key(counter));
      EXPECT_GE(found, promised[counter]);
      for (const char* family : kFamilies) {
        EXPECT_EQ(counter_in(recovered, family, row_key(counter)), found);
        EXPECT_EQ(counter_in(db, family, row_key(counter)), acknowledged[counter]);
      }
    }
  }
}

TEST_P(CrashInEachMode, EveryFileOperationFailsInTurn) {
  const uint64_t seed = test_seed();
  for (uint64_t failing = 1; !HasFailure(); ++failing) {
    SCOPED_TRACE(fmt::format("operation {} fails", failing));
    FaultFileSystem disk(seed + failing);
    const Options options = options_on(disk);
    disk.fail_nth(failing);
    uint64_t acknowledged = 0;
    if (Result<TestDb> db = open_restless(options)) {
      for (int attempt = 0; attempt < 12; ++attempt) {
        acknowledged += commit_number(*db, acknowledged + 1).has_value();
      }
      const bool hit = disk.injected_failures() != 0;
      if (hit) {
        EXPECT_EQ(expect_history(*db, options, acknowledged), acknowledged);
      }
      if (hit && syncs_each_commit()) {
        expect_recovers(options, *disk.copy_after_power_cut(), acknowledged);
      }
    }
    if (disk.injected_failures() == 0) break;
    EXPECT_LE(expect_recovers(options, disk, acknowledged), acknowledged + 1);
  }
}

TEST_P(CrashInEachMode, AFullDiskFailsCommitsAndLosesNone) {
  const uint64_t seed = test_seed();
  for (uint64_t capacity = 2 << 10; capacity < 48 << 10 && !HasFailure(); capacity += 1500) {
    SCOPED_TRACE(fmt::format("{} bytes", capacity));
    FaultFileSystem disk(seed + capacity);
    const Options options = options_on(disk);
    TestDb db = must(open_restless(options));
    disk.set_capacity(capacity);
    uint64_t acknowledged = 0;
    // An old snapshot keeps every version, so the disk does fill up.
    const Txn hoarder = db->begin();
    for (uint64_t failures = 0; failures < 5;) {
      ++(commit_number(db, acknowledged + 1) ? acknowledged : failures);
    }
    db->close();

    disk.set_capacity(FaultFileSystem::kUnlimited);
    TestDb reopened = must(open_restless(options));
    const uint64_t found = expect_history(reopened, options, acknowledged);
    EXPECT_OK(commit_number(reopened, found + 1));
  }
}

}  // namespace
}  // namespace kelbrant::rivize
