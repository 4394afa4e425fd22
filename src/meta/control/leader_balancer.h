// Brings each owner shard's leadership to the node that should have it, one shard at a time: every
// handoff stops the shard's writes for a moment. The handoff is a row of the meta group's state;
// the shard's present leader carries it out (leadership.h).

#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <variant>
#include <vector>

#include "meta/rows.h"

namespace kelbrant::meta {

struct LeaderHandoff {
  uint32_t shard = 0;
  uint64_t target = 0;

  bool operator==(const LeaderHandoff&) const = default;
};

struct LeaderView {
  std::map<uint32_t, uint64_t> shards;   // the owner shards, and who has led them last
  std::map<uint32_t, uint64_t> desired;  // who should
  std::set<uint64_t> up_nodes;
  std::optional<LeaderHandoff> handoff;  // the one that is stored
};

Result<LeaderView> read_leader_view(const Store& store);

struct LeaderBalancerConfig {
  uint32_t divergent_passes = 2;  // in a row, before a handoff
  uint32_t cooldown_passes = 3;   // without a decision after each one
  uint32_t max_wait_passes = 6;   // before a handoff is given up
};

struct ClearHandoff {
  bool operator==(const ClearHandoff&) const = default;
};
using LeaderDecision = std::variant<std::monostate, LeaderHandoff, ClearHandoff>;

// Remembers what it needs from one pass to the next.
class LeaderBalancer {
 public:
  explicit LeaderBalancer(const LeaderBalancerConfig& config = {}) : config_(config) {}

  LeaderDecision decide(const LeaderView& view);
  Result<std::vector<pb::MetaCommand>> decide(const Store& store);

 private:
  void count_divergent_passes(const LeaderView& view);
  std::optional<LeaderHandoff> choose(const LeaderView& view) const;

  LeaderBalancerConfig config_;
  std::optional<LeaderHandoff> own_;  // begun here, and perhaps not stored yet
  std::map<uint32_t, uint32_t> divergent_passes_;
  uint32_t cooldown_ = 0;
  uint32_t waited_ = 0;
};

}  // namespace kelbrant::meta
