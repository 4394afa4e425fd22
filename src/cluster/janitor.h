// Removes what a shard no longer needs: the replies to requests that nobody will repeat, and
// challenges that nobody has answered. Every request leaves a reply, so without this a shard would
// grow for ever. It also sees to it that the shard knows the node's own names (graph/own_names.h).
//
// Every node has a janitor for each shard it hosts, and that of the shard's leader works. All
// replicas lose the same rows, an hour after they expired: by then their clocks agree on it.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "base/clock.h"
#include "exec/engine.h"
#include "raft/error.h"

namespace kelbrant::cluster {

// For one thread.
class Janitor {
 public:
  static constexpr size_t kBatchSize = 10'000;

  explicit Janitor(std::shared_ptr<exec::Engine> engine, const Clock& clock = Clock::system())
      : engine_(std::move(engine)), clock_(clock) {}

  // To be called every few seconds. Sweeps when this node has come to lead, and then hourly. Says
  // on standard error what keeps it from going on.
  void run_once();

  // On a node that does not lead the shard it does nothing.
  raft::Outcome<> sweep();

 private:
  exec::EngineResult<> add_own_names();
  template <typename Rows>
  exec::EngineResult<> sweep_rows();

  const std::shared_ptr<exec::Engine> engine_;
  const Clock& clock_;

  uint64_t swept_in_term_ = 0;
  std::chrono::steady_clock::time_point next_sweep_;
  std::string last_failure_;
};

}  // namespace kelbrant::cluster
