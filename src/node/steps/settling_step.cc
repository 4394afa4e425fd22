// A cluster of one has nobody to wait for, so its port opens when all works. Or else the first
// callers of a new node would be told that it is not the leader.

#include <algorithm>
#include <chrono>
#include <thread>

#include "meta/meta_group.h"
#include "meta/routing.h"
#include "meta/rows.h"
#include "node/bring_up.h"
#include "raft/net/shard_host.h"

namespace kelbrant::node {
namespace {

using namespace std::chrono_literals;

bool is_only_voter(const raft::ShardHost& host) {
  return std::ranges::all_of(host.hosted_groups(), [&](raft::GroupId group) {
    const auto members = host.get(group)->conf_state();
    return members && !members->joint() && members->voters == std::vector{host.node_id()};
  });
}

// Whether the node leads everything, and the first state of the cluster is stored.
bool has_settled(const raft::ShardHost& host, const storage::Store& meta) {
  if (!std::ranges::all_of(host.hosted_groups(),
                           [&](auto group) { return host.is_leader(group); })) {
    return false;
  }
  rivize::Txn txn = meta.begin();
  const auto routing = meta::build_routing_table(txn, meta);
  const auto keyring = meta::read_keyring(txn, meta);
  return routing && *routing && keyring && *keyring;
}

StartResult<> settle(Node& node) {
  const auto host = node.handles.require<raft::ShardHost>();
  const auto meta = node.handles.require<meta::MetaGroup>()->store;
  const auto deadline = std::chrono::steady_clock::now() + 5s;
  while (is_only_voter(*host) && !has_settled(*host, *meta) &&
         std::chrono::steady_clock::now() < deadline) {
    std::this_thread::sleep_for(5ms);
  }
  return {};
}

}  // namespace

StepFile settling_step() { return {Step::kSettling, Runs::kInClusters, settle}; }

}  // namespace kelbrant::node
