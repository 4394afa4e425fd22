// One member of the test shard's group as a node would host it: a raft store, a staging store and a
// shard store in one directory, with `commands.h` as its state machine.

#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/files/file.h"
#include "exec/replica/testing/commands.h"
#include "raft/raft_node.h"
#include "raft/testing/memory_network.h"

namespace kelbrant::exec {

struct ReplicaOptions {
  std::vector<raft::NodeId> peers;
  uint64_t heartbeat_ticks = 2;
  uint64_t election_ticks = 30;  // up to twice as many
  uint64_t lease_ticks = 30;     // at most `election_ticks`
  bool campaigns = true;         // if not, it still forgets a silent leader, and so votes again
  ApplyBatch apply_batch = count_command;
};

// Any failure to start ends the program.
class Replica {
 public:
  Replica(raft::MemoryNetwork& network, raft::NodeId id, FileSystem& files, const std::string& dir,
          const ReplicaOptions& options);
  ~Replica();

  raft::RaftNode& node() const { return *node_; }
  const std::shared_ptr<raft::RaftNode>& shared_node() const { return node_; }
  storage::Store& store() const { return *store_; }
  raft::SnapshotStore& snapshots() const { return *snapshots_; }

  raft::Result<raft::Applied> write(std::string text) const;

 private:
  raft::MemoryNetwork& network_;
  std::shared_ptr<storage::Store> store_;
  std::shared_ptr<raft::SnapshotStore> snapshots_;
  std::shared_ptr<raft::RaftNode> node_;
};

}  // namespace kelbrant::exec
