// Walking from nodes to all their neighbours, from a warm cache: for the first time since a flush,
// which means to ask the new tables about each edge, and again.

#include <vector>

#include "base/random.h"
#include "base/threads/thread.h"
#include "graph/adjacency.h"
#include "graph/builtins/names.h"
#include "graph/testing/edge_rows.h"
#include "workload.h"

namespace kelbrant::bench {
namespace {

using storage::Store;
using storage::Uuid16;

constexpr uint32_t kShard = 1;
constexpr uint64_t kNodes = 50'000;
constexpr uint64_t kDegree = 20;
constexpr uint64_t kThreads = 8;
constexpr uint64_t kCacheBytes = 1 << 30;

// The rate at which a packaged log-structured store makes the 120 point reads of one expansion.
constexpr double kReferenceRate = 13'000;

void put_fact(rivize::Txn& txn, const Store& store, Random& random, const Uuid16& src,
              const Uuid16& dst) {
  pb::EdgeRecord edge =
      graph::edge_record(random_uuid(random), {src, graph::etypes::kRelatesTo, dst});
  edge.name = "WORKS_AT";
  edge.fact = "Ada has worked at the observatory since the spring of last year.";
  edge.group_id = "benchmark";
  edge.acl_tag = storage::AclTag::group_for(edge.group_id).to_bytes();
  edge.t_created_us = 1'700'000'000'000'000;
  must(graph::put_edge_rows({txn, store, kShard}, edge));
}

std::vector<Uuid16> write_graph(Store& store) {
  Random random(1);
  std::vector<Uuid16> nodes(kNodes);
  for (Uuid16& node : nodes) node = random_uuid(random);

  // A node's edges are written far apart in time, so that they lie in tables of every age.
  constexpr uint64_t kEdgesPerCommit = 100;
  for (uint64_t first = 0; first < kNodes * kDegree; first += kEdgesPerCommit) {
    rivize::Txn txn = store.begin();
    for (uint64_t i = first; i < first + kEdgesPerCommit; ++i) {
      put_fact(txn, store, random, nodes[i % kNodes], nodes[random.below(kNodes)]);
    }
    must(txn.commit());
  }
  must(store.settle());
  return nodes;
}

// All threads together expand every node `rounds` times.
double expansions_per_second(const Store& store, const std::vector<Uuid16>& nodes,
                             uint64_t rounds) {
  return per_second(rounds * kNodes, [&] {
    std::vector<Thread> threads;
    for (uint64_t id = 0; id < kThreads; ++id) {
      threads.emplace_back("expand", [&, id] {
        for (uint64_t i = id; i < rounds * kNodes; i += kThreads) {
          rivize::Txn txn = store.begin();
          const auto neighbors = must(graph::expand_out({txn, store, kShard}, nodes[i % kNodes]));
          INVARIANT(neighbors.size() == kDegree, "an expansion returns every edge");
        }
      });
    }
  });
}

const Workload kExpand("expand-20-8", [](const std::string& dir) {
  const auto store = open_store(dir, kCacheBytes);
  const std::vector<Uuid16> nodes = write_graph(*store);
  expansions_per_second(*store, nodes, 1);
  return Outcome{"expansions", expansions_per_second(*store, nodes, 2), "by point reads elsewhere",
                 kReferenceRate, 1};
});

const Workload kFirst("expand-20-8-1st", [](const std::string& dir) {
  const auto store = open_store(dir, kCacheBytes);
  const std::vector<Uuid16> nodes = write_graph(*store);
  expansions_per_second(*store, nodes, 1);
  Random random(2);
  rivize::Txn txn = store->begin();
  put_fact(txn, *store, random, random_uuid(random), random_uuid(random));
  must(txn.commit());
  must(store->settle());
  return Outcome{"expansions", expansions_per_second(*store, nodes, 1), "by point reads elsewhere",
                 kReferenceRate, 1};
});

}  // namespace
}  // namespace kelbrant::bench
