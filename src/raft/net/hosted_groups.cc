#include "raft/net/hosted_groups.h"

#include "wire/codec.h"

namespace kelbrant::raft {

Outcome<> HostedGroup::takes(const pb::RaftCommand& command) const {
  if (node->is_meta_group() && command.cmd.meta() == nullptr) {
    return fail(Failure{"Effects command cannot target a meta group"});
  }
  if (!node->is_meta_group() && command.cmd.effects() == nullptr) {
    return fail(Failure{"Meta command cannot target a data group"});
  }
  return {};
}

void HostedGroup::propose(const pb::RaftCommand& command, Reply<Applied> reply) const {
  if (const pb::MetaCommand* meta = command.cmd.meta()) {
    node->propose_meta(*meta, std::move(reply));
  } else {
    node->inbox().post(msg::Propose{wire::encode(*command.cmd.effects()), std::move(reply)});
  }
}

bool HostedGroups::reserve(GroupId group, Inbox inbox) {
  WriteLock lock(mutex_);
  return slots_.try_emplace(group, Slot{std::move(inbox), {}}).second;
}

void HostedGroups::insert(GroupId group, HostedGroup hosted) {
  WriteLock lock(mutex_);
  slots_.at(group).hosted = std::move(hosted);
}

void HostedGroups::remove(GroupId group) {
  WriteLock lock(mutex_);
  slots_.erase(group);
}

std::optional<Inbox> HostedGroups::inbox(GroupId group) const {
  ReadLock lock(mutex_);
  const auto slot = slots_.find(group);
  return slot == slots_.end() ? std::nullopt : std::optional(slot->second.inbox);
}

std::optional<HostedGroup> HostedGroups::find(GroupId group) const {
  ReadLock lock(mutex_);
  const auto slot = slots_.find(group);
  if (slot == slots_.end() || !slot->second.hosted.node) return std::nullopt;
  return slot->second.hosted;
}

std::shared_ptr<RaftNode> HostedGroups::node(GroupId group) const {
  ReadLock lock(mutex_);
  const auto slot = slots_.find(group);
  return slot == slots_.end() ? nullptr : slot->second.hosted.node;
}

std::vector<std::shared_ptr<RaftNode>> HostedGroups::nodes() const {
  ReadLock lock(mutex_);
  std::vector<std::shared_ptr<RaftNode>> nodes;
  for (const auto& [group, slot] : slots_) {
    if (slot.hosted.node) nodes.push_back(slot.hosted.node);
  }
  return nodes;
}

}  // namespace kelbrant::raft
