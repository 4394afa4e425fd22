// A real second process for a test: to be killed with `kill -9`, to hold a lock against this one,
// or to run an outside program.
//
//   CHILD_MAIN(count_forever) {  // at namespace scope; has `const std::vector<std::string>& args`
//     Counter counter(args[0]);
//     while (true) report_line(std::to_string(counter.increment()));
//   }
//
//   ChildProcess child = ChildProcess::call("count_forever", {dir.path()});
//   ASSERT_TRUE(child.read_line());
//   child.kill();
//   while (auto line = child.read_line()) acknowledged = *line;
//
// The child is the test program started anew, not a fork, so threads and sanitizers are no trouble.
// It shares this process's standard error, and never outlives the thread that started it.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <sys/types.h>

#include "base/bytes.h"

// Defines a function that `ChildProcess::call` can run. The child exits with 0 when it returns, or
// with 1 if one of its expectations failed.
#define CHILD_MAIN(name)                                                 \
  static void child_main_##name(const std::vector<std::string>& args);   \
  [[maybe_unused]] static const bool child_main_registered_##name =      \
      ::kelbrant::detail::register_child_main(#name, child_main_##name); \
  static void child_main_##name([[maybe_unused]] const std::vector<std::string>& args)

namespace kelbrant {

// In the child: hands one line to the parent. Once this returns, no kill can take it back.
void report_line(std::string_view line);

// One thread at a time. The child is killed at the end of the scope if it still runs.
class ChildProcess {
 public:
  // Runs the `CHILD_MAIN` of that name.
  static ChildProcess call(std::string_view name, std::vector<std::string> args = {});

  // Runs a program, looked for in PATH, with `input` as its standard input.
  static ChildProcess start(const std::vector<std::string>& command, ByteView input = {});

  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;
  ~ChildProcess();

  // Of use while the child runs.
  pid_t pid() const { return pid_; }

  // Waits for the next line of the child's standard output; nothing once the child has ended and
  // all its whole lines are read. A child that is 64 KiB ahead of its reader waits.
  std::optional<std::string> read_line();

  // Waits for the end of the child's standard output and returns all that was not read yet.
  Bytes read_to_end();

  // Waits for the child to end: its exit status, or 128 plus the signal that ended it.
  int wait();

  // `kill -9`, then `wait`: 137 unless the child had ended by itself. Its lines can still be read.
  int kill();

 private:
  ChildProcess(pid_t pid, int output) : pid_(pid), output_(output) {}

  bool read_more();

  pid_t pid_;
  int output_;
  Bytes unread_;
  std::optional<int> status_;
};

struct ProgramResult {
  int status = 0;  // as from `ChildProcess::wait`; 127 if the program could not be started
  Bytes output;
};

// Runs a program to its end.
ProgramResult run_program(const std::vector<std::string>& command, ByteView input = {});

namespace detail {

bool register_child_main(std::string_view name, void (*body)(const std::vector<std::string>&));

// Does not return if this process was started by `ChildProcess::call`.
void run_child_main_if_asked(int argc, char** argv);

}  // namespace detail
}  // namespace kelbrant
