// A group whose members share this process and exchange their messages in memory, and the rate at
// which it answers writes.

#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <string>
#include <vector>

#include <fmt/core.h>

#include "base/testing/test.h"
#include "base/threads/thread.h"
#include "exec/replica/testing/replica.h"
#include "workloads.h"

namespace kelbrant::bench {

using std::chrono::steady_clock;

inline constexpr std::chrono::milliseconds kRoundTime{80};

// 100 bytes once it is encoded.
inline const std::string kText(96, 'c');

// Node 0 leads; heartbeats come as on a real node, and no election does.
class Group {
 public:
  Group(const std::string& dir, std::vector<raft::NodeId> peers) {
    const exec::ReplicaOptions options{.peers = peers,
                                       .heartbeat_ticks = 20,
                                       .election_ticks = 100'000,
                                       .apply_batch = exec::store_command};
    for (const raft::NodeId id : peers) {
      members_.emplace_back(network_, id, FileSystem::real(), fmt::format("{}/{}", dir, id),
                            options);
    }
    must(node(0).campaign());
    INVARIANT(eventually([&] { return node(0).is_leader(); }), "node 0 is elected");
    write();
  }

  raft::MemoryNetwork& network() { return network_; }
  raft::RaftNode& node(raft::NodeId id) { return members_[id].node(); }
  void write() { must(members_[0].write(kText)); }

 private:
  raft::MemoryNetwork network_;
  std::deque<exec::Replica> members_;
};

inline double writes_per_second(int writers, const std::function<void()>& write,
                                std::chrono::milliseconds time = kRoundTime) {
  std::atomic<uint64_t> total = 0;
  const auto start = steady_clock::now();
  {
    std::vector<Thread> threads;
    for (int i = 0; i < writers; ++i) {
      threads.emplace_back("writer", [&] {
        uint64_t done = 0;
        for (; steady_clock::now() - start < time; ++done) write();
        total += done;
      });
    }
  }
  return static_cast<double>(total) / seconds_since(start);
}

inline double median(std::vector<double> rates) {
  std::ranges::sort(rates);
  return rates[rates.size() / 2];
}

}  // namespace kelbrant::bench
