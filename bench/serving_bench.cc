// serving_bench DIR [WORKLOAD...]: what clients get from real nodes.
//
//   episode-64  turns that 64 callers add, to a bare node, a lone node and the leader of three
//   failover    from the death of a shard's leader to the next answered write
//
// All nodes share one machine and one disk, so three of them write three times as much to it.

#include <algorithm>
#include <atomic>
#include <deque>
#include <optional>
#include <thread>

#include <fmt/ranges.h>

#include "real_node.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

bool add_turn(const RealNode& node, int caller) {
  const pb::AddEpisodeRequest turn{.group_id = "g",
                                   .session_id = "session " + std::to_string(caller),
                                   .content = Bytes(256, 't')};
  return node.channel().call(pb::MemoryService::kAddEpisode, turn, {.timeout = 5s}).has_value();
}

class Nodes {
 public:
  // Starts a cluster of `size` nodes, or without a size a node that is in no cluster.
  Nodes(const std::string& dir, std::optional<size_t> size) {
    std::vector<edge::Listener> ports;
    for (size_t i = 0; i < size.value_or(1); ++i) {
      ports.push_back(must(edge::Listener::bind("127.0.0.1:0")));
    }
    std::vector<std::string> addresses, peers;
    for (const edge::Listener& port : ports) {
      peers.push_back(fmt::format("{}=http://{}", addresses.size(), port.address()));
      addresses.push_back(port.address());
    }
    ports.clear();
    for (size_t id = 0; id < addresses.size(); ++id) {
      std::vector<std::string> flags{"--minimal"};
      if (size) {
        flags = {"--node-id", std::to_string(id), "--peers",
                 fmt::format("{}", fmt::join(peers, ","))};
      }
      nodes_.emplace_back(fmt::format("{}/{}-{}", dir, size.value_or(0), id), flags, addresses[id]);
    }
  }

  // The node that accepts writes. Waits for an election if there is none.
  RealNode& leader() {
    while (true) {
      for (RealNode& node : nodes_) {
        if (add_turn(node, 0)) return node;
      }
    }
  }

 private:
  std::deque<RealNode> nodes_;
};

// Turns a second.
double round(Nodes& nodes) {
  std::atomic<uint64_t> turns = 0;
  const RealNode& leader = nodes.leader();
  const auto start = steady_clock::now();
  {
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < 64; ++caller) {
      callers.emplace_back([&, caller] {
        while (seconds_since(start) < 0.5) turns += add_turn(leader, caller);
      });
    }
  }
  return turns / seconds_since(start);
}

double median(std::vector<double>& values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

void episodes(const std::string& dir) {
  Nodes bare(dir, std::nullopt), lone(dir, 1), three(dir, 3);
  std::vector<double> with_bare, with_lone, with_three;
  for (int i = 0; i < 9; ++i) {
    with_bare.push_back(round(bare));
    with_lone.push_back(round(lone));
    with_three.push_back(round(three));
  }
  const double rate = median(with_bare);
  fmt::print("bare {:.0f}/s   lone {:.2f} of it, aim 0.9   three {:.2f}, aim 0.5\n", rate,
             median(with_lone) / rate, median(with_three) / rate);
}

void failover(const std::string& dir) {
  Nodes nodes(dir, 3);
  std::vector<double> gaps;
  for (int i = 0; i < 7; ++i) {
    RealNode& leader = nodes.leader();
    const auto start = steady_clock::now();
    leader.kill();
    nodes.leader();
    gaps.push_back(seconds_since(start));
    leader.start();
  }
  const double usual = median(gaps);
  fmt::print("{:.1f} s, at most {:.1f} s   must be at most 15, aim 3\n", usual, gaps.back());
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  return run_workloads("serving_bench", {{"episode-64", episodes}, {"failover", failover}}, argc,
                       argv);
}
