// A whole group in one thread: simulated members, the messages between them and the checker that
// watches them. Used by scripted tests and by the random simulation.

#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "raft/core/testing/checker.h"
#include "raft/core/testing/sim_member.h"

namespace kelbrant::raft::core {

inline constexpr Config kQuickConfig{
    .heartbeat_ticks = 2, .election_min_ticks = 10, .election_max_ticks = 20, .lease_ticks = 0};

class Cluster {
 public:
  // The members have the ids 0 to size - 1. The first `founders` list each other as their peers;
  // the others list everybody, as the nodes do that are started to enlarge a group.
  Cluster(size_t size, size_t founders, const Config& config = kQuickConfig,
          Sabotage sabotage = Sabotage::kNone);

  size_t size() const { return members_.size(); }
  SimMember& operator[](NodeId id) { return members_[id]; }
  RawNode& node(NodeId id) { return members_[id].node(); }
  Checker& checker() { return checker_; }
  std::deque<Message>& network() { return network_; }

  // From now on, the messages for which this is true are lost.
  void lose(std::function<bool(const Message&)> is_lost) { is_lost_ = std::move(is_lost); }
  void isolate(NodeId id);
  void heal() { is_lost_ = nullptr; }
  void deliver(Message message);

  // Runs members and network until nothing is left to do. No time passes.
  void settle();
  // So many times: ticks every member that is up, and settles.
  void run(uint64_t ticks);

  // Some disks have lost entries. If the newest log without rivals of what a member knows to be
  // committed lacks them too, the checker forgets them, and all that could bring them back is lost.
  void forgive_losses();

  // The leader with the highest term.
  std::optional<NodeId> leader();
  Context fresh_context();
  // Proposes a unique command.
  Result<Index> propose(NodeId id, size_t padding = 0);

 private:
  Checker checker_;
  std::deque<Message> network_;
  std::deque<SimMember> members_;
  std::function<bool(const Message&)> is_lost_;
  uint64_t requests_ = 0;
};

}  // namespace kelbrant::raft::core
