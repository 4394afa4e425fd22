// Moves the members of a Raft group to where the cluster wants them, by one change at a time, and
// only while no change can cost the group its majority:
//
//   - Every node that is up has a replica. It begins as a learner, whose vote nobody needs.
//   - A node that should vote does so once it has caught up. A mistyped address never does.
//   - A voter loses its vote only when all that should vote do, and a majority of the others
//   answers.
//   - A node is removed only if the cluster's directory says that it is not up.
//
// The group's leader does this. If its own node is leaving, it hands over in the end.

#pragma once

#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "base/threads/periodic_thread.h"
#include "meta/rows.h"
#include "raft/net/shard_host.h"

namespace kelbrant::meta {

// What the cluster wants of a group.
struct WantedMembers {
  std::vector<pb::NodeInfo> nodes;  // the directory
  std::vector<uint64_t> voters;     // none, if nothing is known
};

// All nodes that are up vote on the meta group; on a shard, those that the placer has chosen.
Result<WantedMembers> read_wanted_members(const Store& store, raft::GroupId group);

struct MembershipState {
  raft::NodeId leader = 0;
  raft::ConfState conf;
  std::vector<raft::core::MemberProgress> progress;  // of the others
  raft::Index caught_up = 0;                         // where the log of a learner has caught up
};

struct HandOver {
  raft::NodeId target = 0;
  bool operator==(const HandOver&) const = default;
};
using MembershipAction = std::variant<std::monostate, raft::DodConfChange, HandOver>;

MembershipAction next_membership_action(const MembershipState& group, const WantedMembers& wanted);

// One step a second, while this node leads the group.
class MembershipReconciler {
 public:
  MembershipReconciler(std::shared_ptr<const raft::ShardHost> host,
                       std::shared_ptr<const Store> meta_store, raft::GroupId group);

 private:
  void reconcile();

  const std::shared_ptr<const raft::ShardHost> host_;
  const std::shared_ptr<const Store> store_;
  const raft::GroupId group_;
  // The commit index of the last pass: a learner is always a little behind the current one.
  std::optional<raft::Index> committed_;
  PeriodicThread thread_;
};

}  // namespace kelbrant::meta
