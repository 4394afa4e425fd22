// A thread that does a small job again and again, until it is destroyed:
//
//   PeriodicThread hints("kelbrant-leader-hints", [this] {
//     publish_hints();
//     return 300ms;
//   });

#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/threads/mutex.h"
#include "base/threads/thread.h"

namespace kelbrant {

class PeriodicThread {
 public:
  // Does the job once, and tells how long to wait for the next time. Nothing: the job is done for
  // good, and the thread ends.
  using Pass = std::move_only_function<std::optional<std::chrono::nanoseconds>()>;

  // The first pass runs at once. A thread that cannot be started is fatal, with the message
  // `on_failure`.
  PeriodicThread(std::string name, Pass pass, std::string_view on_failure = "spawn thread");

  // Cuts a wait short, but not a pass.
  ~PeriodicThread();

 private:
  void run() EXCLUDES(mutex_);

  Pass pass_;
  Mutex mutex_;
  CondVar stop_;
  bool stopping_ GUARDED_BY(mutex_) = false;
  Thread thread_;
};

}  // namespace kelbrant
