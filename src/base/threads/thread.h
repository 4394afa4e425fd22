// Threads with names, so that a stack dump, `top` and a fatal message all say who is running.

#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <system_error>
#include <thread>

#include "base/result.h"

namespace kelbrant {

// A running thread, joined when it is destroyed or assigned to. The owner makes its body end first.
class Thread {
 public:
  Thread() = default;

  // Linux keeps the first 15 bytes of the name. A thread that cannot be started is fatal, with the
  // message `on_failure`.
  Thread(std::string name, std::move_only_function<void()> body,
         std::string_view on_failure = "spawn thread");

  // For threads whose number depends on clients: fails if the system cannot start any more.
  static Result<Thread, std::error_code> try_start(std::string name,
                                                   std::move_only_function<void()> body);

  // For work that the caller can do himself: he does if the system cannot start any more.
  static Thread start_or_run(std::string name, std::move_only_function<void()> body);

  // Waits for the body to return; does nothing the second time.
  void join();

 private:
  std::jthread thread_;
};

// The whole name of the calling `Thread`; "main" on any other thread.
std::string_view current_thread_name();

}  // namespace kelbrant
