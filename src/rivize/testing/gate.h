// Holds back the first file operation that matches until the test lets it pass.

#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"

namespace kelbrant::rivize {

class Gate {
 public:
  // Takes the disk's `before_each` hook.
  Gate(FaultFileSystem& disk, FaultFileSystem::Match match) {
    disk.before_each([state = state_, match = std::move(match)](const FileOperation& operation) {
      if (match(operation) && !state->reached.exchange(true)) state->open.wait(false);
    });
  }
  ~Gate() { open(); }

  void await_arrival() const {
    INVARIANT(eventually([&] { return state_->reached.load(); }), "an operation reaches the gate");
  }

  void open() {
    state_->open = true;
    state_->open.notify_all();
  }

 private:
  struct State {
    std::atomic<bool> reached = false;
    std::atomic<bool> open = false;
  };

  const std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace kelbrant::rivize
