#include "base/threads/thread.h"

#include <memory>
#include <utility>

#include <fmt/core.h>
#include <pthread.h>

#include "base/threads/computing_turn.h"

namespace kelbrant {
namespace {

constexpr size_t kMaxKernelNameSize = 15;

thread_local std::string_view own_name = "main";

// Throws `std::system_error` if the thread cannot be started.
std::jthread start(std::string name, std::move_only_function<void()> body) {
  return std::jthread([name = std::move(name), body = std::move(body)]() mutable {
    own_name = name;
    pthread_setname_np(pthread_self(), name.substr(0, kMaxKernelNameSize).c_str());
    body();
    // What the body captured is destroyed while the name can still be read.
    body = nullptr;
    own_name = "exiting";
  });
}

}  // namespace

Thread::Thread(std::string name, std::move_only_function<void()> body,
               std::string_view on_failure) {
  try {
    thread_ = start(std::move(name), std::move(body));
  } catch (const std::system_error& error) {
    fatal(fmt::format("{}: {}", on_failure, error.what()));
  }
}

Result<Thread, std::error_code> Thread::try_start(std::string name,
                                                  std::move_only_function<void()> body) {
  try {
    Thread thread;
    thread.thread_ = start(std::move(name), std::move(body));
    return thread;
  } catch (const std::system_error& error) {
    return fail(error.code());
  }
}

Thread Thread::start_or_run(std::string name, std::move_only_function<void()> body) {
  const auto work = std::make_shared<std::move_only_function<void()>>(std::move(body));
  auto thread = try_start(std::move(name), [work] { std::exchange(*work, nullptr)(); });
  if (thread) return *std::move(thread);
  (*work)();
  return {};
}

void Thread::join() {
  if (!thread_.joinable()) return;
  ComputingTurn::pass_on();
  thread_.join();
}

std::string_view current_thread_name() { return own_name; }

}  // namespace kelbrant
