#include "service/cluster_peers.h"

#include <vector>

#include "base/thread.h"

namespace kelbrant::service {
void ClusterPeers::for_each(Visit visit) const {
  const auto routing = routing_->current();
  const auto ask = [&](const pb::NodeInfo& peer) {
    auto channel = host_->channels()->channel(peer.node_id, peer.addr);
    if (channel) return visit(peer.node_id, std::move(*channel));
    visit(peer.node_id, fail(edge::unavailable(std::move(channel).error().text)));
  };
  std::vector<Thread> threads;
  for (const pb::NodeInfo& peer : routing->table().nodes) {
    if (peer.node_id == self()) continue;
    auto thread = Thread::try_start("kelbrant-peer-call", [&ask, &peer] { ask(peer); });
    if (thread) {
      threads.push_back(std::move(*thread));
    } else {
      ask(peer);
    }
  }
}

}  // namespace kelbrant::service
