// Checks Raft's invariants in a simulated group. It sees what every member writes, commits, applies
// and reads, and keeps the first violation.

#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "raft/core/raw_node.h"
#include "raft/core/testing/memory_storage.h"

namespace kelbrant::raft::core {

// The simulated state machine: a hash of all the commands it has applied, in their order.
uint64_t digest_after(uint64_t digest, const Entry& entry);

class Checker {
 public:
  // Empty while all is well.
  const std::string& violation() const { return violation_; }
  void require(bool holds, NodeId member, std::string_view otherwise);

  // Entries on their way to a disk or to another member.
  void saw_entries(NodeId member, Term previous_term, std::span<const Entry> entries);
  // After each step of a member. `checked` is how far its commits are compared already.
  void saw_member(const RawNode& node, MemoryStorage& disk, Index& checked);
  void saw_state(NodeId member, Index applied, uint64_t digest);
  // The member has answered a write or a read from its state at this index.
  void saw_answer(Index index) { answered_ = std::max(answered_, index); }
  // A member's clock has ticked. Ticks may come late, so they are never closer together than those
  // of the true time, which this returns.
  uint64_t saw_tick(uint64_t last) { return time_ = std::max(time_, last + 1); }
  uint64_t time() const { return time_; }

  // The last committed entry that this disk holds.
  Index committed_on(MemoryStorage& disk) const;
  // No disk holds the committed entries behind this one any more.
  void forget_after(Index kept);
  // The least that was ever kept.
  Index kept() const { return kept_; }

  // The highest index that any member has called committed, and so the newest answered write.
  Index committed() const { return history_.size() - 1; }
  Index answered() const { return answered_; }
  bool led(NodeId member, Term term) const {
    const auto leader = leaders_.find(term);
    return leader != leaders_.end() && leader->second == member;
  }
  Term highest_term() const { return highest_term_; }
  Index last_change() const { return last_change_; }
  const ConfState& newest_conf() const { return confs_.rbegin()->second; }

 private:
  struct Written {
    Entry entry;
    Term previous_term;
  };
  struct Committed {
    Term term = 0;
    uint64_t digest = 0;
    Term known_in = 0;  // every leader of a later term must have it
  };

  void saw_commit(NodeId member, Index index, Term term);
  void saw_leader(const RawNode& node, MemoryStorage& disk);

  std::string violation_;
  std::map<std::pair<Index, Term>, Written> written_;
  std::vector<Committed> history_{1};  // by index
  std::map<Term, NodeId> leaders_;
  std::map<Index, ConfState> confs_{{0, {}}};
  Term highest_term_ = 0;
  Index last_change_ = 0;
  Index answered_ = 0;
  Index kept_ = std::numeric_limits<Index>::max();
  uint64_t time_ = 0;
};

}  // namespace kelbrant::raft::core
