// Garbage collection for a shard: removes expired challenges, and expired replies, which are stored
// to make repeated requests idempotent. Every request leaves a reply, so without this a shard would
// grow for ever.
//
// Every node has a janitor for each shard it hosts, but only that of the leader does anything. It
// removes rows from all replicas an hour after they expired, since the nodes' clocks may differ.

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

  // To be called every few seconds. Sweeps when this node has become the leader, and then hourly.
  // Logs a failure and tries again at the next call.
  void run_once();

  // On a node that does not lead the shard it does nothing.
  raft::Outcome<> sweep();

 private:
  template <typename Rows>
  Result<> sweep_rows();

  const std::shared_ptr<exec::Engine> engine_;
  const Clock& clock_;

  uint64_t swept_in_term_ = 0;
  std::chrono::steady_clock::time_point next_sweep_;
  std::string last_failure_;
};

}  // namespace kelbrant::cluster
