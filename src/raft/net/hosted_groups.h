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

// What the leader of a data group checks before it proposes an ordinary batch. It may read the
// disk.
using Preflight = std::function<Outcome<>(const pb::EffectsBatch& batch)>;

// Lets the leader of a data group commit a batch in order after the writes in progress, and waits
// for it. Empty for a batch that may be proposed directly.
using CommitInTurn = std::function<std::optional<Result<Applied>>(const pb::EffectsBatch& batch)>;

struct HostedGroup {
  std::shared_ptr<RaftNode> node;
  Preflight preflight;  // of a data group
  CommitInTurn commit_in_turn = nullptr;

  // Fails for a command of the wrong kind.
  Outcome<> takes(const pb::RaftCommand& command) const;

  // The command is one that the group takes and that has passed the preflight.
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
