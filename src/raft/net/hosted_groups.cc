#include "raft/net/hosted_groups.h"

namespace kelbrant::raft {

void HostedGroup::propose(const pb::RaftCommand& command, Reply<Applied> reply) const {
  if (node->is_meta_group()) {
    if (const pb::MetaCommand* const meta = command.cmd.meta()) {
      return node->propose_meta(*meta, std::move(reply));
    }
    return reply.send(fail(Error::rejected("Effects command cannot target a meta group")));
  }
  const pb::EffectsBatch* const batch = command.cmd.effects();
  if (!batch) return reply.send(fail(Error::rejected("Meta command cannot target a data group")));
  // What others have applied does not say whether the batch fits.
  if (!admission || !node->shared_status().leads_with_all_applied()) {
    return reply.fail_with(Error::Kind::kNotLeader);
  }
  if (auto answer = admission(*batch)) return reply.send(*std::move(answer));
  node->propose_data(*batch, std::move(reply));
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
