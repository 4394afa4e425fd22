// cluster_bench DIR [WORKLOAD...]: the costs of a cluster that a single node does not have.
//
//   route-8  routing decisions of eight threads, with 1 shard and with 64
//   outbox   copies of edges that a shard delivers to another, with few waiting and with many

#include <atomic>
#include <thread>

#include "cluster/outbox_drainer.h"
#include "cluster/testing/test_cluster.h"
#include "exec/engine.h"
#include "graph/builtins/names.h"
#include "raft_workload.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using namespace std::chrono_literals;
using cluster::Access;
using cluster::TestCluster;
using storage::numbered_uuid;

// --- Routing ---

// Routing decisions a second.
double decisions(const cluster::Coordinator& coordinator, const std::vector<std::string>& groups) {
  std::atomic<bool> stop = false;
  std::atomic<uint64_t> total = 0;
  const auto start = std::chrono::steady_clock::now();
  {
    std::vector<std::jthread> threads;
    for (size_t thread = 0; thread < 8; ++thread) {
      threads.emplace_back([&, thread] {
        uint64_t made = 0;
        for (size_t i = thread * 97; !stop.load(std::memory_order_relaxed); ++i) {
          const auto engine = coordinator.route(groups[i % groups.size()], Access::kWrite);
          INVARIANT(engine, "this node leads all shards");
          ++made;
        }
        total += made;
      });
    }
    std::this_thread::sleep_for(200ms);
    stop = true;
  }
  return static_cast<double>(total) / seconds_since(start);
}

void route(const std::string&) {
  std::vector<std::string> groups;
  for (int i = 0; i < 4096; ++i) groups.push_back(fmt::format("tenant-{}", i));
  const TestCluster one(1, 1), many(1, 64);
  one.leader(1);
  for (uint32_t shard = 1; shard <= 64; ++shard) many.leader(shard);
  std::vector<double> with_one, with_many;
  for (int round = 0; round < 11; ++round) {
    with_one.push_back(decisions(*one[0].coordinator, groups));
    with_many.push_back(decisions(*many[0].coordinator, groups));
  }
  const double few = median(with_one), all = median(with_many);
  fmt::print("{:.1f} million/s with 64 shards, aim 20; {:.2f} times the cost of 1 shard, goal 3\n",
             all / 1e6, few / all);
}

// --- The outbox ---

constexpr uint64_t kEntities = 1000;  // on each side

void put(const TestCluster& nodes, uint32_t shard, std::vector<pb::Effect> effects) {
  must(nodes.engine(nodes.leader(shard), shard)
           ->commit(exec::CommitMode::kForeground, {.effects = std::move(effects)}));
}

// Outbox rows a second that are delivered from shard 1 to shard 2 on another node.
double deliveries(uint64_t waiting) {
  const TestCluster nodes(3, 2);
  nodes.make_leader(1, 0);
  nodes.make_leader(2, 1);
  const Bytes tag = storage::AclTag::group_for("g1").to_bytes();
  for (const uint32_t shard : {1, 2}) {
    std::vector<pb::Effect> entities;
    for (uint64_t i = 0; i < kEntities; ++i) {
      entities.push_back(pb::Effect::put_node(
          {.uuid = numbered_uuid(shard * kEntities + i).to_bytes(), .acl_tag = tag}));
    }
    put(nodes, shard, std::move(entities));
  }
  for (uint64_t i = 0; i < waiting;) {
    std::vector<pb::Effect> edges;
    for (uint64_t end = std::min(i + 1000, waiting); i < end; ++i) {
      edges.push_back(
          pb::Effect::put_edge({.edge_uuid = numbered_uuid(1'000'000 + i).to_bytes(),
                                .etype = graph::etypes::kRelatesTo,
                                .src = numbered_uuid(kEntities + i % kEntities).to_bytes(),
                                .dst = numbered_uuid(2 * kEntities + i * 7 % kEntities).to_bytes(),
                                .fact = "They have worked together for many years.",
                                .acl_tag = tag,
                                .dst_shard = 2,
                                .routing_epoch = 1}));
    }
    put(nodes, 1, std::move(edges));
  }
  cluster::OutboxDrainer drainer(nodes.engine(0, 1), nodes[0].coordinator, nodes[0].proposer);
  const auto start = std::chrono::steady_clock::now();
  drainer.run_once();
  INVARIANT(drainer.wait(), "nothing fails here");
  return static_cast<double>(waiting) / seconds_since(start);
}

void outbox(const std::string&) {
  const double few = deliveries(1'000), many = deliveries(100'000);
  fmt::print("{:.0f} rows/s of 100,000, aim 2000; {:.2f} times the cost of 1,000, goal 3\n", many,
             few / many);
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  return run_workloads("cluster_bench", {{"route-8", route}, {"outbox", outbox}}, argc, argv);
}
