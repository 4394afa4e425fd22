#include "service/cluster_peers.h"

#include "base/threads/thread.h"

namespace kelbrant::service {

std::vector<pb::NodeInfo> ClusterPeers::others() const {
  std::vector<pb::NodeInfo> nodes = routing_->current()->table().nodes;
  std::erase_if(nodes, [this](const pb::NodeInfo& node) { return node.node_id == self(); });
  return nodes;
}

wire::CallResult<wire::Channel> ClusterPeers::channel(const pb::NodeInfo& peer) const {
  auto channel = host_->channels()->channel(peer.node_id, peer.addr);
  if (!channel) return fail(edge::unavailable(std::move(channel).error().text));
  return std::move(*channel);
}

void ClusterPeers::visit_all(FunctionRef<void(const pb::NodeInfo& peer)> visit) const {
  const std::vector<pb::NodeInfo> peers = others();
  std::vector<Thread> threads;
  for (const pb::NodeInfo& peer : peers) {
    auto thread = Thread::try_start("kelbrant-peer-call", [&visit, &peer] { visit(peer); });
    if (thread) {
      threads.push_back(std::move(*thread));
    } else {
      visit(peer);
    }
  }
}

}  // namespace kelbrant::service
