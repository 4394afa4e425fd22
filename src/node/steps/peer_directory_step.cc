// Learns from the cluster what this node's flags do not say: where its newer members are reached,
// and which shards it lacks.

#include <algorithm>
#include <chrono>
#include <set>

#include "base/log.h"
#include "base/threads/periodic_thread.h"
#include "meta/routing.h"
#include "node/bring_up.h"
#include "raft/net/shard_host.h"

namespace kelbrant::node {
namespace {

class ClusterWatcher {
 public:
  explicit ClusterWatcher(const Node& node)
      : host_(node.handles.require<raft::ShardHost>()),
        routing_(node.handles.require<meta::RoutingCache>()),
        encrypts_(node.tls != nullptr) {
    for (const Peer& peer : node.config.cluster.peers) given_.insert(peer.id);
  }

  void look() {
    if (encrypts_) get_to_know_peers();
    const auto now = routing_->current();
    if (now == std::exchange(seen_, now)) return;
    for (const pb::NodeInfo& node : now->table().nodes) {
      if (!given_.contains(node.node_id)) host_->peers()->set(node.node_id, node.addr);
    }
    for (const pb::ShardInfo& shard : now->table().shards) {
      if (host_->hosts(shard.shard_id) || !reported_.insert(shard.shard_id).second) continue;
      log_line("kelbrant: restart this node to host shard {}", shard.shard_id);
    }
  }

 private:
  // Two followers have nothing to say to each other before their leader is lost. If they first met
  // then, the user might have long forbidden them to trust a new certificate.
  void get_to_know_peers() const {
    for (const auto& [id, address] : host_->peers()->all()) {
      if (id != host_->node_id()) (void)host_->channels()->message_channel(id, address);
    }
  }

  const std::shared_ptr<raft::ShardHost> host_;
  const std::shared_ptr<const meta::RoutingCache> routing_;
  const bool encrypts_;
  std::set<uint64_t> given_;  // the flags have the last word on these
  std::shared_ptr<const meta::Routing> seen_;
  std::set<uint32_t> reported_;
};

StartResult<> watch(Node& node) {
  node.keep<PeriodicThread>("kelbrant-peer-directory", [watcher = ClusterWatcher(node)]() mutable {
    watcher.look();
    return std::chrono::milliseconds(200);
  });
  return {};
}

}  // namespace

StepFile peer_directory_step() { return {Step::kNodeRecord, Runs::kInClusters, watch}; }

}  // namespace kelbrant::node
