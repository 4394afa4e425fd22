#include "service/cluster_peers.h"

#include <algorithm>

#include "base/threads/thread.h"

namespace kelbrant::service {

std::shared_ptr<const ClusterPeers> ClusterPeers::of(const Collaborators& node) {
  return node.host ? std::make_shared<const ClusterPeers>(node.host, node.routing) : nullptr;
}

std::vector<pb::NodeInfo> ClusterPeers::others() const {
  const auto routing = routing_->current();
  const pb::RoutingTable& table = routing->table();
  // The directory never forgets a node.
  const auto has_left = [&](const pb::NodeInfo& node) {
    return node.status == pb::NodeStatus::kDraining &&
           std::ranges::none_of(table.shards, [&](const pb::ShardInfo& shard) {
             return std::ranges::count(shard.members, node.node_id) > 0;
           });
  };
  std::vector<pb::NodeInfo> nodes = table.nodes;
  std::erase_if(nodes,
                [&](const pb::NodeInfo& node) { return node.node_id == self() || has_left(node); });
  return nodes;
}

wire::CallResult<wire::Channel> ClusterPeers::channel(const pb::NodeInfo& peer,
                                                      raft::Purpose purpose) const {
  auto channel = host_->channels()->channel(peer.node_id, peer.addr, purpose);
  if (!channel) return fail(edge::unavailable(std::move(channel).error().text));
  return std::move(*channel);
}

void ClusterPeers::visit_all(FunctionRef<void(const pb::NodeInfo& peer)> visit) const {
  const std::vector<pb::NodeInfo> peers = others();
  std::vector<Thread> threads;
  for (const pb::NodeInfo& peer : peers) {
    threads.push_back(Thread::start_or_run("kelbrant-peer-call", [&visit, &peer] { visit(peer); }));
  }
  // Here and not at the end of their life: other calls have this one's turn to compute meanwhile.
  for (Thread& thread : threads) thread.join();
}

}  // namespace kelbrant::service
