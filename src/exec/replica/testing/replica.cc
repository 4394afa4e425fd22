#include "exec/replica/testing/replica.h"

#include <utility>

#include "base/testing/test.h"
#include "wire/codec.h"

namespace kelbrant::exec {

Replica::Replica(raft::MemoryNetwork& network, raft::NodeId id, FileSystem& files,
                 const std::string& dir, const ReplicaOptions& options)
    : network_(network) {
  raft::GroupParts parts{.node = id, .group = kTestShard, .peers = options.peers};
  const bool is_old = files.stat(dir + "/data/MANIFEST").has_value();
  parts.store = must(raft::RaftStore::open(dir + "/raft", files, rivize::SyncMode::kFull, is_old));
  parts.snapshots = snapshots_ = must(raft::SnapshotStore::open(dir + "/raft/snapshots", files));
  store_ = must(storage::Store::open(dir + "/data", {.no_fsync = false, .file_system = &files}));
  parts.applier = must(DataApplier::create(
      store_, kTestShard, std::make_shared<TestMachine>(options.apply_batch), files));
  parts.config.heartbeat_ticks = options.heartbeat_ticks;
  parts.config.election_min_ticks = options.election_ticks;
  parts.config.lease_ticks = std::min(options.lease_ticks, options.election_ticks);
  parts.config.election_max_ticks = options.campaigns ? 2 * options.election_ticks : 1ULL << 60;
  network.connect(parts);
  node_ = must(raft::RaftNode::spawn(std::move(parts)));
}

Replica::~Replica() {
  network_.disconnect(node_->node_id());
  node_->stop_and_join();
}

raft::Result<raft::Applied> Replica::write(std::string text) const {
  raft::Awaited<raft::Applied> answer;
  node_->inbox().post(raft::msg::Propose{wire::encode(command(std::move(text))), answer.reply()});
  return answer.wait();
}

}  // namespace kelbrant::exec
