// The groups that a node hosts, for its host and its transport. Any thread may use it.

#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "base/threads/mutex.h"
#include "raft/error.h"
#include "raft/raft_node.h"
#include "wire/pb/effects.h"
#include "wire/pb/raft.h"

namespace kelbrant::raft {

// Asked by the leader of a data group before it proposes a batch. Nothing if it may; else the
// answer to the batch: why it is refused, or what came of it where it was committed in another way.
// It may take as long as that.
using Admission = std::function<std::optional<Result<Applied>>(const pb::EffectsBatch& batch)>;

struct HostedGroup {
  std::shared_ptr<RaftNode> node;
  Admission admission = nullptr;  // of a data group that takes batches

  // Answered once the command is applied here. `kRejected` means that it never will be, wherever it
  // is proposed.
  void propose(const pb::RaftCommand& command, Reply<Applied> reply) const;
};

class HostedGroups {
 public:
  // Makes the group's inbox known, so that messages reach it as soon as it runs. False if there is
  // such a group already.
  bool reserve(GroupId group, Inbox inbox);
  void insert(GroupId group, HostedGroup hosted);
  void remove(GroupId group);

  std::optional<Inbox> inbox(GroupId group) const;

  // Nothing for a group that does not run yet.
  std::optional<HostedGroup> find(GroupId group) const;
  std::shared_ptr<RaftNode> node(GroupId group) const;

  // In the order of their ids.
  std::vector<std::shared_ptr<RaftNode>> nodes() const;

 private:
  struct Slot {
    Inbox inbox;
    HostedGroup hosted;
  };

  mutable SharedMutex mutex_;
  std::map<GroupId, Slot> slots_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::raft
