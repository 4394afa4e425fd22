// A whole group in one process, each member on a disk of its own that can lose power. Elections
// happen in real time, so a test asks who leads and never assumes it.

#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "exec/replica/testing/replica.h"

namespace kelbrant::exec {

// Not thread-safe. A wait that takes too long ends the test program.
class TestGroup {
 public:
  ~TestGroup();

  raft::MemoryNetwork& network() { return network_; }
  Replica& operator[](raft::NodeId id) { return *members_.at(id).replica; }
  FaultFileSystem& disk(raft::NodeId id);

  // Starts each of the peers.
  void start_all(const ReplicaOptions& options);

  // On the disk that the member had before, unless it is given another.
  void start(raft::NodeId id, const ReplicaOptions& options,
             std::unique_ptr<FaultFileSystem> disk = nullptr);

  // The member stays down until it is started again.
  void stop(raft::NodeId id) { members_.at(id).replica.reset(); }
  void cut_power(raft::NodeId id, PowerLoss loss = PowerLoss::kNamesAndSomePages);

  // Waits for a member that leads with a quorum behind it.
  raft::NodeId leader();

  // These ask the current leader, and retry until they succeed, so a command may be stored twice.
  raft::Index write(const std::string& text);
  void change(raft::core::ChangeKind kind, raft::NodeId id);
  void make_leader(raft::NodeId id);

  // Waits until all running members have applied all that is committed, checks that each holds the
  // same commands and has applied them once, and returns those.
  std::vector<std::string> converge();

 private:
  struct Member {
    std::unique_ptr<FaultFileSystem> disk;
    std::unique_ptr<Replica> replica;
  };

  raft::MemoryNetwork network_;
  Random seeds_{test_seed()};
  std::map<raft::NodeId, Member> members_;
  // Replaced disks live until all members have ended: one may be fetching an image from them.
  std::vector<std::unique_ptr<FaultFileSystem>> old_disks_;
};

}  // namespace kelbrant::exec
