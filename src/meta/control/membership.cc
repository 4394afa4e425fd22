#include "meta/control/membership.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>

#include "meta/control/cluster_rows.h"

namespace kelbrant::meta {
namespace {

using raft::NodeId;
using raft::core::Change;
using raft::core::ChangeKind;
using raft::core::MemberProgress;

constexpr std::chrono::seconds kMembershipInterval{1};
constexpr std::chrono::seconds kChangeTimeout{5};

class Decision {
 public:
  Decision(const MembershipState& group, const WantedMembers& wanted)
      : group_(group), conf_(group.conf), wanted_(wanted) {}

  MembershipAction make() const {
    if (wanted_.voters.empty() || conf_.joint()) return {};
    for (const pb::NodeInfo& node : wanted_.nodes) {
      const bool is_learner = contains(conf_.learners, node.node_id);
      if (is_up(node) && !is_learner && !votes(node.node_id)) {
        return Change{ChangeKind::kAddLearner, node.node_id};
      }
      if (!is_up(node) && is_learner) return Change{ChangeKind::kRemove, node.node_id};
    }
    for (const NodeId node : wanted_.voters) {
      if (!votes(node) && has_caught_up(node)) return Change{ChangeKind::kAddVoter, node};
    }
    if (!std::ranges::all_of(wanted_.voters, [&](NodeId node) { return votes(node); })) return {};
    return retire_a_voter();
  }

 private:
  static bool is_up(const pb::NodeInfo& node) { return node.status == pb::NodeStatus::kUp; }
  bool votes(NodeId node) const { return contains(conf_.voters, node); }

  const MemberProgress* find(NodeId node) const {
    const auto found = std::ranges::find(group_.progress, node, &MemberProgress::id);
    return found == group_.progress.end() ? nullptr : &*found;
  }
  bool answers(NodeId node) const {
    const MemberProgress* const progress = find(node);
    return node == group_.leader || (progress && progress->answering);
  }
  // Also with its state: a voter that has yet to apply the newest members cannot be elected.
  bool has_caught_up(NodeId node) const {
    const MemberProgress* const progress = find(node);
    return progress && progress->answering && progress->match >= group_.caught_up &&
           progress->can_serve;
  }

  bool has_majority_without(NodeId leaving) const {
    const auto answering = std::ranges::count_if(
        conf_.voters, [&](NodeId node) { return node != leaving && answers(node); });
    return static_cast<size_t>(answering) > (conf_.voters.size() - 1) / 2;
  }

  // A voter that the directory does not know is left alone.
  MembershipAction retire_a_voter() const {
    for (const pb::NodeInfo& node : wanted_.nodes) {
      const NodeId id = node.node_id;
      if (!votes(id) || contains(wanted_.voters, id)) continue;
      if (id != group_.leader) {
        if (!has_majority_without(id)) continue;
        return Change{is_up(node) ? ChangeKind::kAddLearner : ChangeKind::kRemove, id};
      }
      if (is_up(node)) continue;
      const auto heir =
          std::ranges::find_if(wanted_.voters, [&](NodeId voter) { return has_caught_up(voter); });
      if (heir != wanted_.voters.end()) return HandOver{*heir};
    }
    return {};
  }

  const MembershipState& group_;
  const raft::ConfState& conf_;
  const WantedMembers& wanted_;
};

}  // namespace

Result<WantedMembers> read_wanted_members(const Store& store, raft::GroupId group) {
  Txn txn = store.begin();
  WantedMembers wanted;
  if (!TRY(is_settled(txn, store))) return wanted;
  wanted.nodes = TRY(read_nodes(txn, store));
  std::vector<NodeId> up;
  for (const pb::NodeInfo& node : up_nodes(wanted.nodes)) up.push_back(node.node_id);
  if (group != kMetaShard) {
    const auto desired = TRY(read_desired_replicas(txn, store));
    const auto of_group = std::ranges::find(desired, group, &pb::DesiredReplicas::shard_id);
    if (of_group != desired.end()) {
      for (const pb::ReplicaPlacement& replica : of_group->replicas) {
        if (contains(up, replica.node_id)) wanted.voters.push_back(replica.node_id);
      }
      std::ranges::sort(wanted.voters);
    }
  }
  if (wanted.voters.empty()) wanted.voters = std::move(up);
  return wanted;
}

MembershipAction next_membership_action(const MembershipState& group, const WantedMembers& wanted) {
  return Decision(group, wanted).make();
}

MembershipReconciler::MembershipReconciler(std::shared_ptr<const raft::ShardHost> host,
                                           std::shared_ptr<const Store> meta_store,
                                           raft::GroupId group)
    : host_(std::move(host)),
      store_(std::move(meta_store)),
      group_(group),
      thread_(
          "kelbrant-dod-membership-reconciler-" + std::to_string(group),
          [this] {
            reconcile();
            return kMembershipInterval;
          },
          "spawn dod membership reconciler thread") {}

void MembershipReconciler::reconcile() {
  const auto node = host_->get(group_);
  if (!node || !host_->is_leader(group_)) {
    committed_.reset();
    return;
  }
  const auto status = node->status();
  if (!status) return;
  const raft::Index committed = status->committed;
  const raft::Index caught_up = std::exchange(committed_, committed).value_or(committed);
  const auto conf = node->conf_state();
  const auto wanted = read_wanted_members(*store_, group_);
  if (!conf || !wanted) return;

  const MembershipAction action = next_membership_action({.leader = host_->node_id(),
                                                          .conf = *conf,
                                                          .progress = status->progress,
                                                          .caught_up = caught_up},
                                                         *wanted);
  if (const auto* const over = std::get_if<HandOver>(&action)) {
    (void)node->transfer_leader(over->target);
  } else if (const auto* const change = std::get_if<Change>(&action)) {
    // The node's address must be known before the group talks to it.
    const auto row = std::ranges::find(wanted->nodes, change->node, &pb::NodeInfo::node_id);
    if (!host_->peers()->addr(change->node)) host_->peers()->set(change->node, row->addr);
    raft::Awaited<raft::ConfState> answer;
    node->inbox().post(raft::msg::ConfChange{*change, answer.reply()});
    (void)answer.arrives_within(kChangeTimeout);
  }
}

}  // namespace kelbrant::meta
