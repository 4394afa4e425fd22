// Tests the faults of `FaultFileSystem`. file_test.cc compares its ordinary behaviour with that of
// real files.

#include "base/testing/fault_file_system.h"

#include <algorithm>
#include <atomic>
#include <semaphore>
#include <set>

#include "base/testing/test.h"
#include "base/threads/thread.h"

namespace kelbrant {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr size_t kPage = 4096;
constexpr int kManyCuts = 1000;

template <typename T>
int code_of(const IoResult<T>& result) {
  return result ? 0 : result.error().code();
}

Bytes content(FileSystem& disk, const std::string& path) {
  return must(disk.read_file(path, 1 << 20));
}

// "name=content " for each file of a directory.
std::string summary(FileSystem& disk, const std::string& dir = "/") {
  std::vector<std::string> names = must(disk.list(dir));
  std::ranges::sort(names);
  std::string text;
  for (const std::string& name : names) text += name + '=' + content(disk, dir + '/' + name) + ' ';
  return text;
}

class FaultDisk : public testing::Test {
 protected:
  std::unique_ptr<File> open(const std::string& path) {
    return must(disk_.open(path, OpenMode::kUpdate));
  }

  // The content is durable, the name is not.
  std::unique_ptr<File> write_synced(const std::string& path, ByteView bytes) {
    auto file = open(path);
    must(file->write_at(0, bytes));
    must(file->sync());
    return file;
  }

  std::set<std::string> outcomes(PowerLoss loss) {
    std::set<std::string> seen;
    for (int i = 0; i < kManyCuts; ++i) seen.insert(summary(*disk_.copy_after_power_cut(loss)));
    return seen;
  }

  FaultFileSystem disk_{test_seed()};
};

TEST_F(FaultDisk, FailsTheChosenOperations) {
  const auto log = open("/log"), table = open("/table");
  disk_.fail_nth(2, EROFS);
  EXPECT_OK(log->sync());
  EXPECT_EQ(code_of(disk_.remove("/log")), EROFS);
  EXPECT_OK(disk_.stat("/log"));

  disk_.fail_once(FaultFileSystem::on(FileOp::kSync, "log"));
  disk_.fail_always(FaultFileSystem::on(FileOp::kSize), EPERM);
  EXPECT_OK(table->sync());
  EXPECT_EQ(code_of(log->sync_data()), EIO);
  EXPECT_OK(log->sync());
  EXPECT_EQ(code_of(log->size()), EPERM);
  EXPECT_EQ(code_of(table->size()), EPERM);
  disk_.stop_failing();
  EXPECT_OK(log->size());

  EXPECT_EQ(disk_.operations(), 11);
  EXPECT_EQ(disk_.operations(FileOp::kSync), 4);
  EXPECT_EQ(disk_.injected_failures(), 4);
}

TEST_F(FaultDisk, AFailedWriteLeavesAnyBeginning) {
  disk_.fail_always(FaultFileSystem::on(FileOp::kWrite));
  std::set<Bytes> seen;
  for (int i = 0; i < kManyCuts; ++i) {
    EXPECT_EQ(code_of(must(disk_.open("/f", OpenMode::kReplace))->write_at(0, "ab")), EIO);
    seen.insert(content(disk_, "/f"));
  }
  EXPECT_THAT(seen, ElementsAre("", "a", "ab"));
}

TEST_F(FaultDisk, AFailedSyncSavesNothing) {
  const auto file = write_synced("/f", "old");
  must(disk_.sync_dir("/"));
  must(file->write_at(0, "new"));
  write_synced("/g", "");
  disk_.fail_always([](const FileOperation&) { return true; });
  EXPECT_FALSE(file->sync());
  EXPECT_FALSE(disk_.sync_dir("/"));
  EXPECT_EQ(summary(*disk_.cut_power(PowerLoss::kEverything)), "f=old ");
}

TEST_F(FaultDisk, FillsUp) {
  write_synced("/other", "1234");
  const auto file = open("/f");
  disk_.set_capacity(7);
  EXPECT_EQ(code_of(file->write_at(0, "abcde")), ENOSPC);
  EXPECT_EQ(code_of(file->write_at(9, "z")), ENOSPC);
  EXPECT_EQ(code_of(file->truncate(4)), ENOSPC);
  EXPECT_OK(file->write_at(0, "A"));
  EXPECT_EQ(content(disk_, "/f"), "Abc");
  EXPECT_EQ(disk_.used_bytes(), 7);
  must(disk_.remove("/other"));
  EXPECT_OK(file->write_at(3, "defg"));
}

TEST_F(FaultDisk, RunsOutOfDescriptors) {
  const auto file = open("/f");
  disk_.set_open_file_limit(disk_.open_files());
  EXPECT_EQ(code_of(disk_.open("/g", OpenMode::kUpdate)), EMFILE);
  EXPECT_EQ(code_of(disk_.list("/")), EMFILE);
  EXPECT_EQ(code_of(disk_.sync_dir("/")), EMFILE);
  disk_.fail_nth(1);
  EXPECT_FALSE(file->close());
  EXPECT_EQ(summary(disk_), "f= ");
}

TEST_F(FaultDisk, APowerCutUndoesWhatNoDirectorySyncCovered) {
  write_synced("/kept", "1");
  write_synced("/removed", "2");
  write_synced("/renamed", "3");
  must(disk_.sync_dir("/"));
  write_synced("/created", "4");
  must(disk_.remove("/removed"));
  must(disk_.rename("/renamed", "/kept"));
  must(disk_.create_dir("/dir"));
  write_synced("/dir/inside", "5");
  must(disk_.sync_dir("/dir"));
  EXPECT_THAT(outcomes(PowerLoss::kNamesAndSomePages), ElementsAre("kept=1 removed=2 renamed=3 "));

  must(disk_.sync_dir("/"));
  const auto after = disk_.cut_power();
  EXPECT_THAT(must(after->list("/")), UnorderedElementsAre("created", "dir", "kept"));
  EXPECT_EQ(content(*after, "/kept"), "3");
  EXPECT_EQ(summary(*after, "/dir"), "inside=5 ");
}

TEST_F(FaultDisk, ChangesOfNamesSurviveIndependentlyButWholeAndInOrder) {
  write_synced("/a", "1");
  must(disk_.sync_dir("/"));
  must(disk_.rename("/a", "/b"));
  write_synced("/a", "2");
  write_synced("/c", "3");
  EXPECT_THAT(
      outcomes(PowerLoss::kSomeOfEach),
      UnorderedElementsAre("a=1 ", "b=1 ", "a=2 b=1 ", "a=1 c=3 ", "b=1 c=3 ", "a=2 b=1 c=3 "));
}

TEST_F(FaultDisk, AnyUnsyncedPageMayBeLostButNoSyncedByte) {
  const Bytes synced(kPage + 100, 'o');
  const auto file = write_synced("/f", synced);
  must(disk_.sync_dir("/"));
  must(file->write_at(synced.size(), Bytes(3 * kPage - synced.size(), 'n')));

  const Bytes current = content(disk_, "/f");
  const Bytes padded = synced + Bytes(3 * kPage - synced.size(), '\0');
  std::set<size_t> lengths;
  std::set<std::string> last_bytes_of_pages;
  for (int i = 0; i < kManyCuts; ++i) {
    const Bytes left = content(*disk_.copy_after_power_cut(), "/f");
    ASSERT_TRUE(left.starts_with(synced));
    for (size_t at = 0; at < left.size(); at += kPage) {
      const Bytes page = left.substr(at, kPage);
      ASSERT_TRUE(page == current.substr(at, page.size()) ||
                  page == padded.substr(at, page.size()));
    }
    lengths.insert(left.size());
    if (left.size() == 3 * kPage) last_bytes_of_pages.insert({left[2 * kPage - 1], left.back()});
  }
  EXPECT_EQ(*lengths.begin(), synced.size());
  EXPECT_EQ(*lengths.rbegin(), current.size());
  EXPECT_GT(lengths.size(), 100);
  EXPECT_EQ(last_bytes_of_pages.size(), 4);
}

TEST_F(FaultDisk, AnUnsyncedTruncationMayBeUndone) {
  write_synced("/f", "ab");
  must(disk_.sync_dir("/"));
  must(disk_.open("/f", OpenMode::kReplace));
  EXPECT_THAT(outcomes(PowerLoss::kNamesAndSomePages), ElementsAre("f= ", "f=a ", "f=ab "));
}

TEST_F(FaultDisk, AKillLosesNothingAndSyncsNothing) {
  const auto file = write_synced("/f", "old");
  must(disk_.sync_dir("/"));
  must(file->write_at(0, "new"));
  must(disk_.rename("/f", "/g"));
  ASSERT_TRUE(must(file->try_lock(File::Lock::kExclusive)));

  const auto after = disk_.kill();
  EXPECT_EQ(code_of(file->write_at(0, "bad")), EIO);
  EXPECT_EQ(code_of(disk_.stat("/g")), EIO);
  EXPECT_EQ(summary(*after), "g=new ");
  EXPECT_EQ(summary(*after->copy_after_power_cut(PowerLoss::kEverything)), "f=old ");

  const auto reopened = must(after->open("/g", OpenMode::kUpdate));
  EXPECT_TRUE(must(reopened->try_lock(File::Lock::kExclusive)));
  must(reopened->sync());
  EXPECT_EQ(summary(*after->copy_after_power_cut()), "f=new ");
}

TEST_F(FaultDisk, WhatAFailedSyncGaveUpIsSavedOnlyIfWrittenAgain) {
  const auto file = open("/f");
  must(disk_.sync_dir("/"));
  must(file->write_at(0, "new"));
  disk_.fail_nth(1);
  EXPECT_EQ(code_of(file->sync()), EIO);
  must(file->sync());
  EXPECT_EQ(content(disk_, "/f"), "new");
  EXPECT_EQ(content(*disk_.copy_after_power_cut(), "/f"), Bytes(3, '\0'));

  must(file->write_at(0, "new"));
  must(file->sync());
  EXPECT_EQ(content(*disk_.copy_after_power_cut(), "/f"), "new");
}

TEST_F(FaultDisk, ASlowSyncCoversOnlyWhatCameBeforeIt) {
  const auto file = open("/f");
  must(file->write_at(0, "early"));
  std::binary_semaphore arrived(0), released(0);
  disk_.before_each([&](const FileOperation& operation) {
    if (operation.kind != FileOp::kSync && operation.kind != FileOp::kSyncDir) return;
    arrived.release();
    released.acquire();
  });
  Thread syncer("syncer", [&] {
    must(file->sync());
    must(disk_.sync_dir("/"));
  });
  arrived.acquire();
  must(file->write_at(5, "late"));
  released.release();
  arrived.acquire();
  open("/late");
  released.release();
  syncer.join();
  EXPECT_EQ(summary(*disk_.cut_power(PowerLoss::kEverything)), "f=early ");
}

TEST_F(FaultDisk, ReplacingAFileIsAtomicAndDurableAtEveryOperation) {
  must(disk_.create_dirs("/a/b"));
  constexpr int kWriters = 3;
  std::atomic<int> acknowledged[kWriters] = {};
  const auto path = [](int writer) { return "/a/b/" + std::to_string(writer); };
  const auto replace = [&](int writer, char round) {
    must(disk_.replace_file(path(writer), path(writer) + ".tmp", Bytes(2 * kPage, round)));
    acknowledged[writer] = round;
  };
  for (int writer = 0; writer < kWriters; ++writer) replace(writer, 1);

  std::atomic<int> cuts = 0;
  disk_.after_each([&](const FileOperation& operation) {
    if (!operation.changes_disk()) return;
    const int writer = cuts++ % kWriters;
    const int promised = acknowledged[writer];
    const Bytes left = content(*disk_.copy_after_power_cut(PowerLoss::kSomeOfEach), path(writer));
    EXPECT_GE(left[0], promised);
    EXPECT_TRUE(left == Bytes(2 * kPage, left[0]));
  });
  std::vector<Thread> writers;
  for (int writer = 0; writer < kWriters; ++writer) {
    writers.emplace_back("writer", [&, writer] {
      for (char round = 2; round < 52; ++round) replace(writer, round);
    });
  }
  writers.clear();
  EXPECT_EQ(cuts, kWriters * 50 * 5);
}

TEST(FaultDiskSeed, RepeatsAPowerCut) {
  const auto survivor = [](uint64_t seed) {
    FaultFileSystem disk(seed);
    for (const char* name : {"/a", "/b", "/c", "/d", "/e", "/f"}) {
      must(must(disk.open(name, OpenMode::kUpdate))->write_at(0, Bytes(9 * kPage, 'x')));
    }
    return summary(*disk.cut_power(PowerLoss::kSomeOfEach));
  };
  EXPECT_TRUE(survivor(1) == survivor(1));
  EXPECT_FALSE(survivor(1) == survivor(2));
}

}  // namespace
}  // namespace kelbrant
