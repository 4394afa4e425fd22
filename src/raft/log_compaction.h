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
  void look_at(const RaftNode& group);

  const ListGroups groups_;
  std::map<GroupId, Instant> not_before_;  // after a failure
  PeriodicThread thread_;
};

}  // namespace kelbrant::raft
