#include "base/testing/child_process.h"

#include <csignal>

#include <unistd.h>

#include "base/files/file.h"
#include "base/testing/test.h"

namespace kelbrant {
namespace {

CHILD_MAIN(echo_arguments) {
  for (const std::string& argument : args) report_line(argument);
}

CHILD_MAIN(fail_an_expectation) { ADD_FAILURE() << "this failure is meant to happen"; }

CHILD_MAIN(count_in_file) {
  const auto file = must(FileSystem::real().open(args[0], OpenMode::kUpdate));
  ASSERT_TRUE(must(file->try_lock(File::Lock::kExclusive)));
  for (uint64_t count = 1;; ++count) {
    must(file->write_at(count - 1, "x"));
    report_line(std::to_string(count));
  }
}

CHILD_MAIN(lock_and_sleep) {
  const auto file = must(FileSystem::real().open(args[0], OpenMode::kUpdate));
  ASSERT_TRUE(must(file->try_lock(File::Lock::kExclusive)));
  report_line("locked");
  while (true) ::pause();
}

CHILD_MAIN(start_a_grandchild) {
  ChildProcess child = ChildProcess::call("lock_and_sleep", args);
  report_line(child.read_line().value_or("failed"));
  child.wait();
}

TEST(ChildProcess, PassesArgumentsAndLines) {
  ChildProcess child = ChildProcess::call("echo_arguments", {"two words", "", "--gtest_help"});
  EXPECT_EQ(child.read_line(), "two words");
  EXPECT_EQ(child.read_line(), "");
  EXPECT_EQ(child.read_line(), "--gtest_help");
  EXPECT_EQ(child.read_line(), std::nullopt);
  EXPECT_EQ(child.wait(), 0);
}

TEST(ChildProcess, AFailedExpectationIsAStatusAndNoReport) {
  ChildProcess child = ChildProcess::call("fail_an_expectation");
  EXPECT_EQ(child.read_to_end(), "");
  EXPECT_EQ(child.wait(), 1);
}

TEST(ChildProcess, AKillLosesNoReportedLine) {
  const TempDir dir;
  ChildProcess child = ChildProcess::call("count_in_file", {dir / "count"});
  uint64_t reported = 0;
  while (reported < 100) ASSERT_EQ(child.read_line(), std::to_string(++reported));
  EXPECT_EQ(child.kill(), 128 + SIGKILL);
  while (const auto line = child.read_line()) ASSERT_EQ(*line, std::to_string(++reported));
  EXPECT_THAT(must(FileSystem::real().stat(dir / "count")).size,
              testing::AnyOf(reported, reported + 1));
}

TEST(ChildProcess, DiesWithItsParent) {
  const TempDir dir;
  ChildProcess child = ChildProcess::call("start_a_grandchild", {dir / "lock"});
  ASSERT_EQ(child.read_line(), "locked");
  const auto file = must(FileSystem::real().open(dir / "lock", OpenMode::kRead));
  EXPECT_FALSE(must(file->try_lock(File::Lock::kShared)));
  child.kill();
  EXPECT_TRUE(eventually([&] { return must(file->try_lock(File::Lock::kShared)); }));
}

TEST(ChildProcess, RunsOutsidePrograms) {
  const Bytes more_than_a_pipe_holds(1 << 20, '\0');
  const ProgramResult result = run_program({"sh", "-c", "cat; exit 3"}, more_than_a_pipe_holds);
  EXPECT_EQ(result.status, 3);
  EXPECT_TRUE(result.output == more_than_a_pipe_holds);
  EXPECT_EQ(run_program({"no-such-program"}).status, 127);
}

}  // namespace
}  // namespace kelbrant
