// One shard as a raft group of a single voter, for a process without a cluster: its writes go
// through a log and the same state machine as in a cluster. The raft directory belongs to this
// group alone, and holds its snapshot images in `snapshots`.

#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/files/file.h"
#include "exec/replica/data_applier.h"
#include "raft/log_compaction.h"
#include "raft/raft_node.h"
#include "storage/store.h"

namespace kelbrant::exec {

class EmbeddedRaftNode {
 public:
  // Returns once the node leads, and the store shows every write that was ever answered. The
  // group's id is also the shard's.
  static raft::Result<std::unique_ptr<EmbeddedRaftNode>> open_single_voter(
      std::shared_ptr<storage::Store> store, const std::string& raft_dir, raft::GroupId group,
      std::shared_ptr<graph::StateMachine> machine, FileSystem& files = FileSystem::real());

  // Stops the group, even if others still hold it.
  ~EmbeddedRaftNode() { group_->stop_and_join(); }

  const std::shared_ptr<raft::RaftNode>& group() const { return group_; }

 private:
  explicit EmbeddedRaftNode(std::shared_ptr<raft::RaftNode> group) : group_(std::move(group)) {}

  const std::shared_ptr<raft::RaftNode> group_;
  const raft::LogCompaction compaction_{[group = group_] { return std::vector{group}; }};
};

}  // namespace kelbrant::exec
