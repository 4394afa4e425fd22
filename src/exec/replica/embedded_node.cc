#include "exec/replica/embedded_node.h"

#include <chrono>
#include <thread>
#include <utility>

namespace kelbrant::exec {
namespace {

using namespace std::chrono_literals;

constexpr raft::NodeId kOnlyVoter = 1;

// Only the election has a deadline. After a power cut, it may take long to replay the log.
raft::Result<> elect_and_catch_up(const raft::RaftNode& node) {
  const auto deadline = std::chrono::steady_clock::now() + 10s;
  TRY(node.campaign());
  const raft::SharedStatus& status = node.shared_status();
  while (!status.is_leader() || status.applied() < status.last_log()) {
    if (std::chrono::steady_clock::now() >= deadline && !status.is_leader()) {
      return fail(
          raft::Error::raft("embedded single voter did not self-elect within the deadline"));
    }
    std::this_thread::sleep_for(1ms);
  }
  return {};
}

}  // namespace

raft::Result<std::unique_ptr<EmbeddedRaftNode>> EmbeddedRaftNode::open_single_voter(
    std::shared_ptr<storage::Store> store, const std::string& raft_dir, raft::GroupId group,
    std::shared_ptr<graph::StateMachine> machine, FileSystem& files) {
  auto raft_store = raft::RaftStore::open(raft_dir, files);
  if (!raft_store) {
    return fail(raft::Error::storage("open dod raft store: " + raft_store.error().message()));
  }
  auto snapshots = TRY(raft::in_context("open snapshot staging",
                                        raft::SnapshotStore::open(raft_dir + "/snapshots", files)));
  auto applier = TRY(DataApplier::create(std::move(store), group, std::move(machine), files));
  auto node = TRY(raft::RaftNode::spawn({.node = kOnlyVoter,
                                         .group = group,
                                         .peers = {kOnlyVoter},
                                         .store = std::move(*raft_store),
                                         .snapshots = std::move(snapshots),
                                         .applier = std::move(applier)}));
  TRY(elect_and_catch_up(*node));
  return std::unique_ptr<EmbeddedRaftNode>(new EmbeddedRaftNode(std::move(node)));
}

}  // namespace kelbrant::exec
