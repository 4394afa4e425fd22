// Tests the promises of `FileSystem` on the real disk and on `FaultFileSystem`.

#include "base/files/file.h"

#include <cerrno>

#include <unistd.h>

#include "base/random.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"

namespace kelbrant {
namespace {

using testing::UnorderedElementsAre;

template <typename T>
int code_of(const IoResult<T>& result) {
  return result ? 0 : result.error().code();
}

class Files : public testing::TestWithParam<const char*> {
 protected:
  Files() { must(disk_.create_dirs(dir_.path())); }

  std::unique_ptr<File> open(std::string_view name, OpenMode mode = OpenMode::kUpdate) {
    return must(disk_.open(dir_ / name, mode));
  }
  Bytes content(std::string_view name) { return must(disk_.read_file(dir_ / name, 1 << 20)); }

  const TempDir dir_;
  FaultFileSystem memory_{0};
  FileSystem& disk_ = GetParam() == std::string_view("Real") ? FileSystem::real() : memory_;
};

INSTANTIATE_TEST_SUITE_P(, Files, testing::Values("Real", "InMemory"),
                         [](const auto& info) { return info.param; });

TEST_P(Files, RandomWritesTruncationsAndReadsEqualAString) {
  Random random(test_seed());
  const auto file = open("f");
  Bytes model;
  for (int step = 0; step < 500; ++step) {
    const size_t offset = random.below(20'000);
    if (random.one_in(4)) {
      ASSERT_OK(file->truncate(offset));
      model.resize(offset);
    } else {
      const Bytes bytes(random.between(1, 9'000), static_cast<char>(random.below(4)));
      ASSERT_OK(file->write_at(offset, bytes));
      model.resize(std::max(model.size(), offset + bytes.size()));
      model.replace(offset, bytes.size(), bytes);
    }
    ASSERT_EQ(must(file->size()), model.size());
    const size_t from = random.below(30'000);
    Bytes read(random.below(30'000), '?');
    const Bytes expected = model.substr(std::min(from, model.size()), read.size());
    EXPECT_EQ(file->read_exact_at(from, read).has_value(), expected.size() == read.size());
    read.resize(must(file->read_at(from, read)));
    ASSERT_TRUE(read == expected) << "step " << step;
  }
}

TEST_P(Files, OpenModes) {
  EXPECT_TRUE(disk_.open(dir_ / "f", OpenMode::kRead).error().is_not_found());
  ASSERT_OK(open("f")->write_at(0, "abc"));
  ASSERT_OK(open("f")->write_at(1, "B"));
  EXPECT_EQ(code_of(open("f", OpenMode::kRead)->write_at(0, "x")), EBADF);
  EXPECT_EQ(content("f"), "aBc");
  EXPECT_EQ(must(disk_.stat(dir_ / "f")).size, 3);
  open("f", OpenMode::kReplace);
  EXPECT_EQ(content("f"), "");
  EXPECT_EQ(code_of(disk_.open(dir_ / "f", OpenMode::kCreate)), EEXIST);
  ASSERT_OK(open("g", OpenMode::kCreate)->write_at(0, "new"));
  EXPECT_EQ(content("g"), "new");
}

TEST_P(Files, NamesComeAndGoWhileOpenFilesStay) {
  ASSERT_OK(disk_.create_dirs(dir_ / "a/b/"));
  EXPECT_FALSE(must(disk_.create_dir(dir_ / "a")));
  EXPECT_TRUE(must(disk_.stat(dir_ / "a/b")).is_directory);
  const auto replaced = open("a/f");
  ASSERT_OK(replaced->write_at(0, "old"));
  ASSERT_OK(disk_.replace_file(dir_ / "a/f", dir_ / "a/f.tmp", "newer"));
  EXPECT_THAT(must(disk_.list(dir_ / "a")), UnorderedElementsAre("b", "f"));
  EXPECT_EQ(must(replaced->size()), 3);

  ASSERT_OK(disk_.rename(dir_ / "a/f", dir_ / "a/b/g"));
  ASSERT_OK(disk_.rename(dir_ / "a/b", dir_ / "c"));
  EXPECT_EQ(content("c/g"), "newer");
  ASSERT_OK(disk_.remove(dir_ / "a"));
  EXPECT_THAT(must(disk_.list(dir_.path())), UnorderedElementsAre("c"));
}

TEST_P(Files, RefusalsCarryTheirErrno) {
  ASSERT_OK(disk_.create_dirs(dir_ / "d/inner"));
  ASSERT_OK(open("f")->write_at(0, "four"));
  EXPECT_EQ(error_text(disk_.stat(dir_ / "none")), "No such file or directory");
  EXPECT_EQ(code_of(disk_.open(dir_ / "none/f", OpenMode::kUpdate)), ENOENT);
  EXPECT_EQ(code_of(disk_.open(dir_ / "d", OpenMode::kUpdate)), EISDIR);
  EXPECT_EQ(code_of(disk_.list(dir_ / "f")), ENOTDIR);
  EXPECT_EQ(code_of(disk_.sync_dir(dir_ / "f")), ENOTDIR);
  EXPECT_EQ(code_of(disk_.create_dir(dir_ / "f")), EEXIST);
  EXPECT_EQ(code_of(disk_.create_dirs(dir_ / "f/a/b")), ENOTDIR);
  EXPECT_EQ(code_of(disk_.remove(dir_ / "d")), ENOTEMPTY);
  EXPECT_EQ(code_of(disk_.remove(dir_ / "none")), ENOENT);
  EXPECT_EQ(code_of(disk_.rename(dir_ / "none", dir_ / "f")), ENOENT);
  EXPECT_EQ(code_of(disk_.rename(dir_ / "f", dir_ / "d")), EISDIR);
  EXPECT_EQ(code_of(disk_.rename(dir_ / "d", dir_ / "d/inner/d")), EINVAL);
  EXPECT_EQ(code_of(disk_.read_file(dir_ / "f", 3)), EFBIG);
  EXPECT_EQ(code_of(disk_.read_file(dir_ / "f", 4)), 0);
}

TEST_P(Files, LocksAreSharedOrExclusiveUntilClosed) {
  using enum File::Lock;
  auto first = open("lock"), second = open("lock"), third = open("lock");
  EXPECT_TRUE(must(first->try_lock(kShared)));
  EXPECT_TRUE(must(second->try_lock(kShared)));
  ASSERT_OK(first->close());
  EXPECT_FALSE(must(third->try_lock(kExclusive)));
  second = nullptr;
  EXPECT_TRUE(must(third->try_lock(kExclusive)));
  EXPECT_FALSE(must(open("lock")->try_lock(kShared)));
}

TEST(CreateDirs, FinishesWhatAFailedCallLeftUnsynced) {
  for (uint64_t n = 1;; ++n) {
    FaultFileSystem disk(n);
    disk.fail_nth(n);
    (void)disk.create_dirs("/a/b/c");
    if (disk.injected_failures() == 0) break;
    ASSERT_OK(disk.create_dirs("/a/b/c"));
    EXPECT_OK(disk.cut_power()->stat("/a/b/c")) << "operation " << n << " failed";
  }
}

TEST(CreateDirs, TakesAnExistingDirectoryInAnUnreadableParent) {
  FaultFileSystem disk(0);
  disk.fail_always(FaultFileSystem::on(FileOp::kSyncDir), EACCES);
  EXPECT_EQ(code_of(disk.create_dirs("/a")), EACCES);
  EXPECT_OK(disk.create_dirs("/a"));
}

TEST(RealFiles, ReadsAFileThatReportsNoSize) {
  EXPECT_THAT(must(FileSystem::real().read_file("/proc/self/smaps", 1 << 24)),
              testing::HasSubstr("[stack]"));
}

TEST(RealFiles, ReadsWhatComesThroughAPipe) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  ASSERT_EQ(write(ends[1], "secret", 6), 6);
  close(ends[1]);
  const std::string path = "/dev/fd/" + std::to_string(ends[0]);
  EXPECT_EQ(must(FileSystem::real().read_file(path, 100)), "secret");
  close(ends[0]);
}

TEST(Paths, ParentDir) {
  const std::pair<const char*, const char*> cases[] = {
      {"a/b/c", "a/b"}, {"a/b//", "a"}, {"c", "."}, {"/c", "/"}, {"/", "/"}};
  for (const auto& [path, parent] : cases) EXPECT_EQ(parent_dir(path), parent) << path;
}

}  // namespace
}  // namespace kelbrant
