#include "node/known_members.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "base/env.h"
#include "base/files/file.h"

namespace kelbrant::node {
namespace {

constexpr uint64_t kLargest = 16 << 20;

std::map<raft::GroupId, std::vector<Peer>> parse(std::string_view text) {
  std::map<raft::GroupId, std::vector<Peer>> members;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const size_t blank = line.find(' ');
    const auto group = parse_decimal<raft::GroupId>(line.substr(0, blank));
    if (!group || blank == line.npos) return {};
    auto peers = ClusterConfig::parse_peers(line.substr(blank + 1));
    if (!peers) return {};
    members.emplace(*group, std::move(*peers));
  }
  return members;
}

std::string print(const std::map<raft::GroupId, std::vector<Peer>>& members) {
  std::string text;
  for (const auto& [group, peers] : members) {
    text += std::to_string(group);
    char separator = ' ';
    for (const Peer& peer : peers) {
      text += fmt::format("{}{}={}", std::exchange(separator, ','), peer.id, peer.address);
    }
    text += '\n';
  }
  return text;
}

}  // namespace

KnownMembers::KnownMembers(const std::string& data_dir) : path_(data_dir + "/members") {
  if (const auto stored = FileSystem::real().read_file(path_, kLargest)) members_ = parse(*stored);
}

std::vector<Peer> KnownMembers::of(raft::GroupId group) const {
  MutexLock lock(mutex_);
  const auto found = members_.find(group);
  return found == members_.end() ? std::vector<Peer>() : found->second;
}

std::vector<raft::NodeId> KnownMembers::ids_of(raft::GroupId group) const {
  std::vector<raft::NodeId> ids;
  for (const Peer& peer : of(group)) ids.push_back(peer.id);
  return ids;
}

bool KnownMembers::has_others() const {
  MutexLock lock(mutex_);
  return !members_.empty() &&
         std::ranges::all_of(members_, [](const auto& group) { return group.second.size() > 1; });
}

raft::Outcome<> KnownMembers::remember(raft::GroupId group, const raft::ConfState& conf,
                                       const raft::PeerDirectory& addresses) {
  MutexLock lock(mutex_);
  auto members = members_;
  std::vector<Peer>& known = members[group];
  std::vector<Peer> now;
  for (const raft::NodeId id : conf.voters) {
    const auto before = std::ranges::find(known, id, &Peer::id);
    now.push_back({id, addresses.addr(id).value_or(before == known.end() ? "" : before->address)});
  }
  if (known == now) return {};
  known = std::move(now);
  TRY(raft::in_context("write " + path_,
                       FileSystem::real().replace_file(path_, path_ + ".tmp", print(members))));
  members_ = std::move(members);
  return {};
}

}  // namespace kelbrant::node
