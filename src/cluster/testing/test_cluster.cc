#include "cluster/testing/test_cluster.h"

#include <fmt/core.h>

#include "cluster/routing_cache_router.h"
#include "exec/engine.h"
#include "exec/replica/data_applier.h"
#include "graph/apply/batch.h"

namespace kelbrant::cluster {
namespace {

pb::RoutingTable routing_table(raft::NodeId nodes, uint32_t shards) {
  std::vector<uint32_t> ids;
  for (uint32_t shard = 1; shard <= shards; ++shard) ids.push_back(shard);
  pb::RoutingTable table{.epoch = 1, .owner_slots = pb::SlotMap(), .content_slots = pb::SlotMap()};
  for (const pb::SlotAssignment& slot : meta::distribute_slots(ids)) {
    table.owner_slots->shards.push_back(slot.shard);
    table.content_slots->shards.push_back(1);
  }
  for (const uint32_t shard : ids) table.shards.push_back({.shard_id = shard});
  for (raft::NodeId node = 0; node < nodes; ++node) table.nodes.push_back({.node_id = node});
  return table;
}

std::shared_ptr<exec::Engine> open_shard(raft::ShardHost& host, const std::string& dir,
                                         uint32_t shard, std::vector<raft::NodeId> voters,
                                         std::shared_ptr<const exec::ShardRouter> router) {
  const std::shared_ptr<storage::Store> store =
      must(storage::Store::open(fmt::format("{}/data-{}", dir, shard)));
  const auto machine = std::make_shared<graph::StateMachine>();
  const auto group = must(host.create_group(
      shard, must(exec::DataApplier::create(store, shard, machine)), std::move(voters)));
  const auto engine =
      std::make_shared<exec::Engine>(exec::EngineShard{shard, store, machine, group},
                                     exec::EngineCollaborators{std::move(router)});
  take_batches(engine, host);
  return engine;
}

}  // namespace

TestCluster::TestCluster(raft::NodeId nodes, uint32_t shards, raft::NodeId founders,
                         const AddMethods& add_methods) {
  pb::RoutingTable table = routing_table(nodes, shards);
  std::vector<edge::Listener> listeners;
  raft::PeerDirectory::Addresses addresses;
  for (raft::NodeId node = 0; node < nodes; ++node) {
    listeners.push_back(must(edge::Listener::bind("127.0.0.1:0")));
    addresses[node] = table.nodes[node].addr = listeners.back().address();
  }
  routing_ = std::make_shared<meta::RoutingCache>(std::move(table));
  const auto router = std::make_shared<RoutingCacheRouter>(routing_);
  std::vector<raft::NodeId> voters;
  for (raft::NodeId id = 0; id < founders; ++id) voters.push_back(id);
  for (raft::NodeId id = 0; id < nodes; ++id) {
    if (id >= founders) {
      for (uint32_t shard = 1; shard <= shards; ++shard) leader(shard);
      voters.push_back(id);  // as it believes until it hears from the group
    }
    const std::string dir = dir_ / std::to_string(id);
    ClusterTestNode& node = nodes_.emplace_back();
    node.host = must(
        raft::ShardHost::new_unserved({.node = id, .raft_dir = dir + "/raft", .peers = addresses}));
    std::vector<std::shared_ptr<exec::Engine>> engines;
    for (uint32_t shard = 1; shard <= shards; ++shard) {
      engines.push_back(open_shard(*node.host, dir, shard, voters, router));
    }
    node.coordinator = std::make_shared<Coordinator>(routing_, node.host, std::move(engines));
    node.proposer = std::make_shared<RaftGroupProposer>(node.host, node.coordinator);
    edge::Routes routes;
    node.host->raft_transport_service()->add_to(routes);
    if (add_methods) add_methods(node, routes);
    node.server = must(edge::Server::start(std::move(listeners[id]), std::move(routes), {}));
  }
}

std::shared_ptr<exec::Engine> TestCluster::engine(raft::NodeId node, uint32_t shard) const {
  return nodes_[node].coordinator->owner_shard_engines().at(shard - 1);
}

raft::NodeId TestCluster::leader(uint32_t shard) const {
  std::optional<raft::NodeId> leader;
  const bool found = eventually([&] {
    for (raft::NodeId id = 0; id < nodes_.size(); ++id) {
      if (nodes_[id].host->is_leader(shard)) leader = id;
    }
    return leader.has_value();
  });
  INVARIANT(found, "the shard has a leader in time");
  return *leader;
}

void TestCluster::make_leader(uint32_t shard, raft::NodeId node) const {
  const bool done = eventually([&] {
    const raft::NodeId now = leader(shard);
    if (now == node) return true;
    (void)nodes_[now].host->get(shard)->transfer_leader(node);
    return eventually([&] { return nodes_[node].host->is_leader(shard); }, std::chrono::seconds(2));
  });
  INVARIANT(done, "the node comes to lead the shard in time");
}

std::string TestCluster::group_on(uint32_t shard) const {
  for (int i = 0;; ++i) {
    std::string group = fmt::format("group-{}", i);
    if (routing_->current()->owner_shard(meta::slot_of(group)) == shard) return group;
  }
}

}  // namespace kelbrant::cluster
