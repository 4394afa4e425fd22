// One shard as a raft group of a single voter, for a process without a cluster: its writes go
// through a log and the same state machine as in a cluster. The raft directory belongs to this
// group alone, and holds its snapshot images in `snapshots`.

#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/files/file.h"
#include "exec/replica/data_applier.h"
#include "exec/replica/effects_applier.h"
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

  // Stops the group, even if its effects applier is still in use.
  ~EmbeddedRaftNode() { node_->stop_and_join(); }

  const raft::RaftNode& group() const { return *node_; }
  const std::shared_ptr<EffectsApplier>& effects_applier() const { return effects_applier_; }

  raft::Index applied() const { return node_->applied(); }
  raft::Index committed() const { return node_->committed(); }
  bool is_leader() const { return node_->is_leader(); }

 private:
  explicit EmbeddedRaftNode(std::shared_ptr<raft::RaftNode> node)
      : node_(node), effects_applier_(std::make_shared<EffectsApplier>(node)) {}

  const std::shared_ptr<raft::RaftNode> node_;
  const std::shared_ptr<EffectsApplier> effects_applier_;
  const raft::LogCompaction compaction_{[node = node_] { return std::vector{node}; }};
};

}  // namespace kelbrant::exec
