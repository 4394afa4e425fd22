// The nodes of a cluster in one process: each hosts a replica of every shard, with an engine, and
// reaches the others over real ports. Shards own runs of slots, and the routing never changes.

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/testing/test.h"
#include "cluster/coordinator.h"
#include "cluster/group_proposer.h"
#include "edge/server.h"
#include "exec/engine.h"
#include "meta/routing.h"
#include "raft/net/shard_host.h"

namespace kelbrant::cluster {

struct ClusterTestNode {
  std::shared_ptr<raft::ShardHost> host;
  std::unique_ptr<edge::Server> server;
  std::shared_ptr<Coordinator> coordinator;
  std::shared_ptr<GroupProposer> proposer;
};

// For one thread. A timeout aborts the test program.
class TestCluster {
 public:
  // Nodes are numbered from 0, shards from 1. The first `founders` nodes are members of the shards'
  // groups; the others run, but have yet to be added. All also serve the methods of `add_methods`.
  using AddMethods = std::function<void(const ClusterTestNode& node, edge::Routes& routes)>;
  TestCluster(raft::NodeId nodes, uint32_t shards) : TestCluster(nodes, shards, nodes) {}
  TestCluster(raft::NodeId nodes, uint32_t shards, raft::NodeId founders,
              const AddMethods& add_methods = {});

  const ClusterTestNode& operator[](raft::NodeId id) const { return nodes_[id]; }
  std::shared_ptr<exec::Engine> engine(raft::NodeId node, uint32_t shard) const;

  // Waits for a leader that can serve.
  raft::NodeId leader(uint32_t shard) const;
  void make_leader(uint32_t shard, raft::NodeId node) const;

  // The name of a group that the shard owns.
  std::string group_on(uint32_t shard) const;

 private:
  const TempDir dir_;
  std::shared_ptr<meta::RoutingCache> routing_;
  std::vector<ClusterTestNode> nodes_;
};

}  // namespace kelbrant::cluster
