// Log compaction for a node's groups. Every 5 s it compacts the logs that have outgrown their
// images, so that the cost of images stays in proportion to what is written, however large the
// state is. Each member compacts its own log.

#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "base/threads/periodic_thread.h"
#include "raft/raft_node.h"

namespace kelbrant::raft {

class LogCompaction {
 public:
  // Called on the compaction thread, which then compacts one group at a time.
  using ListGroups = std::function<std::vector<std::shared_ptr<RaftNode>>()>;

  explicit LogCompaction(ListGroups groups);

  // The destructor waits for an image that is being made, unless its group is stopped first.

 private:
  // After a failure; twice as long after each further one.
  struct Pause {
    Instant end;
    Instant::duration length{};
  };

  void look_at(const RaftNode& group);

  const ListGroups groups_;
  std::map<GroupId, Pause> pauses_;
  PeriodicThread thread_;
};

}  // namespace kelbrant::raft
