#include "base/threads/thread.h"

#include "base/files/file.h"
#include "base/testing/no_more_threads.h"
#include "base/testing/test.h"

namespace kelbrant {
namespace {

TEST(Thread, KeepsItsWholeNameAndGivesLinuxWhatFits) {
  std::string whole, in_kernel;
  Thread("raft-apply-shard-12", [&] {
    whole = current_thread_name();
    in_kernel = must(FileSystem::real().read_file("/proc/thread-self/comm", 100));
  }).join();
  EXPECT_EQ(whole, "raft-apply-shard-12");
  EXPECT_EQ(in_kernel, "raft-apply-shar\n");
  EXPECT_EQ(current_thread_name(), "main");
}

TEST(Thread, LeavesWorkToItsCallerWhereNoneCanBeStarted) {
  std::string worker;
  const auto work = [&] { worker = current_thread_name(); };
  Thread::start_or_run("helper", work).join();
  EXPECT_EQ(worker, "helper");
  const NoMoreThreads scarce;
  EXPECT_FALSE(Thread::try_start("helper", work));
  Thread::start_or_run("helper", work).join();
  EXPECT_EQ(worker, "main");
}

TEST(ThreadDeathTest, ABrokenInvariantSaysWhatAndWho) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_DEATH(Thread("the-flusher", [] { INVARIANT(false, "tables are sorted"); }).join(),
               "fatal: tables are sorted \\(thread the-flusher, .*thread_test.cc:");
}

}  // namespace
}  // namespace kelbrant
