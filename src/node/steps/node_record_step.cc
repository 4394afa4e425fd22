// Tells the cluster where this node is reached, and what it runs.

#include <algorithm>
#include <chrono>

#include "base/build_info/build_info.h"
#include "base/threads/periodic_thread.h"
#include "meta/meta_group.h"
#include "meta/rows.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

using namespace std::chrono_literals;

// This node's row; nothing while it has none.
std::optional<pb::NodeInfo> read_row(const storage::Store& meta, uint64_t id) {
  rivize::Txn txn = meta.begin();
  const auto nodes = meta::read_nodes(txn, meta);
  if (!nodes) return std::nullopt;
  const auto row = std::ranges::find(*nodes, id, &pb::NodeInfo::node_id);
  return row == nodes->end() ? std::nullopt : std::optional(*row);
}

StartResult<> keep_current(Node& node) {
  const ClusterConfig& cluster = node.config.cluster;
  const Peer self = *std::ranges::find(cluster.peers, *cluster.node_id, &Peer::id);
  node.keep<PeriodicThread>("kelbrant-node-record",
                            [self, meta = node.handles.require<meta::MetaGroup>()]()
                                -> std::optional<std::chrono::nanoseconds> {
                              if (const auto stored = read_row(*meta->store, self.id)) {
                                pb::NodeInfo current = *stored;
                                current.addr = self.address;
                                current.build = build_info::line();
                                if (current == *stored) return std::nullopt;
                                // Its standing may have changed since: it could have been told to
                                // leave.
                                (void)meta->proposer->propose(pb::MetaCommand::register_node(
                                    {.node = current, .keep_standing = true}));
                              }
                              return 5s;
                            });
  return {};
}

}  // namespace

StepFile node_record_step() { return {Step::kNodeRecord, Runs::kInClusters, keep_current}; }

}  // namespace kelbrant::node
