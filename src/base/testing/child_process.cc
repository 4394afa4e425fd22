#include "base/testing/child_process.h"

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <map>
#include <utility>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/result.h"

namespace kelbrant {
namespace {

constexpr std::string_view kChildFlag = "--child-main";
constexpr int kCannotStart = 127;

using ChildMain = void (*)(const std::vector<std::string>&);

std::map<std::string_view, ChildMain>& child_mains() {
  static std::map<std::string_view, ChildMain> by_name;
  return by_name;
}

// In a child, the pipe to its parent.
int report_descriptor = -1;

void write_all(int descriptor, ByteView bytes) {
  while (!bytes.empty()) {
    const ssize_t count = ::write(descriptor, bytes.data(), bytes.size());
    INVARIANT(count > 0 || errno == EINTR, "parent and child can write to each other");
    if (count > 0) bytes.remove_prefix(count);
  }
}

// A file rather than a pipe, so that neither side ever waits for the other to read.
int memory_file_with(ByteView content) {
  const int descriptor = ::memfd_create("input", MFD_CLOEXEC);
  write_all(descriptor, content);
  ::lseek(descriptor, 0, SEEK_SET);
  return descriptor;
}

// Runs between fork and exec, where nothing may allocate or take a lock.
[[noreturn]] void become(char* const* argv, int input, int output, pid_t parent) {
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (::getppid() == parent && ::dup2(input, STDIN_FILENO) >= 0 &&
      ::dup2(output, STDOUT_FILENO) >= 0) {
    ::execvp(argv[0], argv);
  }
  ::_exit(kCannotStart);
}

}  // namespace

void report_line(std::string_view line) { write_all(report_descriptor, std::string(line) + '\n'); }

ChildProcess ChildProcess::call(std::string_view name, std::vector<std::string> args) {
  INVARIANT(child_mains().contains(name), "a CHILD_MAIN of that name is in this program");
  args.insert(args.begin(), {"/proc/self/exe", std::string(kChildFlag), std::string(name)});
  return start(args);
}

ChildProcess ChildProcess::start(const std::vector<std::string>& command, ByteView input) {
  std::vector<char*> argv;
  for (const std::string& word : command) argv.push_back(const_cast<char*>(word.c_str()));
  argv.push_back(nullptr);
  const int input_file = memory_file_with(input);
  int pipe_ends[2];
  INVARIANT(::pipe2(pipe_ends, O_CLOEXEC) == 0, "a pipe can be made");

  const pid_t parent = ::getpid();
  const pid_t pid = ::fork();
  INVARIANT(pid >= 0, "a process can be started");
  if (pid == 0) become(argv.data(), input_file, pipe_ends[1], parent);
  ::close(input_file);
  ::close(pipe_ends[1]);
  return {pid, pipe_ends[0]};
}

ChildProcess::~ChildProcess() {
  kill();
  ::close(output_);
}

std::optional<std::string> ChildProcess::read_line() {
  while (!unread_.contains('\n')) {
    if (!read_more()) return std::nullopt;
  }
  std::string line = unread_.substr(0, unread_.find('\n'));
  unread_.erase(0, line.size() + 1);
  return line;
}

Bytes ChildProcess::read_to_end() {
  while (read_more()) {
  }
  return std::exchange(unread_, {});
}

int ChildProcess::wait() {
  while (!status_) {
    int status = 0;
    if (::waitpid(pid_, &status, 0) == pid_) {
      status_ = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    } else {
      INVARIANT(errno == EINTR, "nobody else waits for the child");
    }
  }
  return *status_;
}

int ChildProcess::kill() {
  if (!status_) ::kill(pid_, SIGKILL);
  return wait();
}

bool ChildProcess::read_more() {
  char buffer[4096];
  const ssize_t count = ::read(output_, buffer, sizeof buffer);
  INVARIANT(count >= 0 || errno == EINTR, "the child's output can be read");
  if (count > 0) unread_.append(buffer, count);
  return count != 0;
}

ProgramResult run_program(const std::vector<std::string>& command, ByteView input) {
  ChildProcess child = ChildProcess::start(command, input);
  Bytes output = child.read_to_end();
  return {child.wait(), std::move(output)};
}

namespace detail {

bool register_child_main(std::string_view name, ChildMain body) {
  INVARIANT(child_mains().emplace(name, body).second, "each CHILD_MAIN has a name of its own");
  return true;
}

void run_child_main_if_asked(int argc, char** argv) {
  if (argc < 3 || argv[1] != kChildFlag) return;
  // Whatever else the child prints, such as a failed expectation, must not pass for a report.
  report_descriptor = ::fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0);
  ::dup2(STDERR_FILENO, STDOUT_FILENO);
  child_mains().at(argv[2])({argv + 3, argv + argc});
  std::exit(testing::Test::HasFailure() ? 1 : 0);
}

}  // namespace detail
}  // namespace kelbrant
