// Keeps the logs of a node's groups from growing for ever. Every 5 s it looks at each, and compacts
// those that have outgrown their images: so the cost of images keeps in proportion to what is
// written, however large the state has become. Members do this apart from each other.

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
  // One group at a time. Called on the thread of the compaction.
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
