#include "raft/core/membership.h"

#include <algorithm>
#include <utility>

namespace kelbrant::raft::core {
namespace {

// Groups are small: counting is quicker than sorting, and needs no memory.
uint64_t majority_value(const std::vector<NodeId>& voters, FunctionRef<uint64_t(NodeId)> value_of) {
  uint64_t best = 0;
  for (NodeId voter : voters) {
    uint64_t value = value_of(voter);
    if (value <= best) continue;
    size_t reached = std::ranges::count_if(voters, [&](NodeId v) { return value_of(v) >= value; });
    if (reached > voters.size() / 2) best = value;
  }
  return best;
}

void make_set(std::vector<NodeId>& nodes) {
  std::ranges::sort(nodes);
  nodes.erase(std::unique(nodes.begin(), nodes.end()), nodes.end());
}

auto refuse(const char* why) { return fail(RaftError(RaftError::Kind::kInvalidChange, why)); }

void apply_one(ConfState& conf, const Change& change) {
  std::erase(conf.voters, change.node);
  std::erase(conf.learners, change.node);
  std::erase(conf.learners_next, change.node);
  if (change.kind == ChangeKind::kAddVoter) {
    conf.voters.push_back(change.node);
  } else if (change.kind == ChangeKind::kAddLearner) {
    (conf.is_voter(change.node) ? conf.learners_next : conf.learners).push_back(change.node);
  }
}

Result<ConfState> with_changes(ConfState conf, const std::vector<Change>& changes) {
  if (conf.joint()) return refuse("the configuration is still joint");
  if (changes.size() > 1) conf.voters_outgoing = conf.voters;
  for (const Change& change : changes) {
    if (change.kind > ChangeKind::kAddLearner) return refuse("unknown kind of change");
    apply_one(conf, change);
  }
  return conf;
}

Result<ConfState> without_outgoing(ConfState conf) {
  if (!conf.joint()) return refuse("there is no joint configuration to leave");
  conf.learners.insert(conf.learners.end(), conf.learners_next.begin(), conf.learners_next.end());
  conf.learners_next.clear();
  conf.voters_outgoing.clear();
  return conf;
}

}  // namespace

uint64_t quorum_value(const ConfState& conf, FunctionRef<uint64_t(NodeId)> value_of) {
  uint64_t value = majority_value(conf.voters, value_of);
  return conf.joint() ? std::min(value, majority_value(conf.voters_outgoing, value_of)) : value;
}

std::vector<NodeId> voters_of(const ConfState& conf) {
  std::vector<NodeId> voters = conf.voters;
  voters.insert(voters.end(), conf.voters_outgoing.begin(), conf.voters_outgoing.end());
  make_set(voters);
  return voters;
}

std::vector<NodeId> members_of(const ConfState& conf) {
  std::vector<NodeId> members = voters_of(conf);
  members.insert(members.end(), conf.learners.begin(), conf.learners.end());
  make_set(members);
  return members;
}

ConfState normalized(ConfState conf) {
  for (auto* nodes : {&conf.voters, &conf.learners, &conf.voters_outgoing, &conf.learners_next}) {
    make_set(*nodes);
  }
  return conf;
}

Result<ConfState> changed(const ConfState& conf, const Entry& entry) {
  const ConfChange& change = *entry.change;
  if (change.founding && entry.index != 1) return refuse("only the first entry founds a group");
  ConfState next = change.founding          ? *change.founding
                   : change.changes.empty() ? TRY(without_outgoing(conf))
                                            : TRY(with_changes(conf, change.changes));
  if (next.voters.empty()) return refuse("no voter would be left");
  next.index = entry.index;
  next.term = entry.term;
  return normalized(std::move(next));
}

ConfState next_conf(const ConfState& conf, const Entry* change) {
  return change ? changed(conf, *change).value_or(conf) : conf;
}

}  // namespace kelbrant::raft::core
