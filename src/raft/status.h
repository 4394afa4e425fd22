// Where one member of a group stands.

#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "raft/core/ready.h"
#include "raft/types.h"

namespace kelbrant::raft {

struct Status {
  NodeId id = 0;
  std::optional<NodeId> leader_id = {};
  Term term = 0;
  Index applied = 0;
  Index committed = 0;
  Index last_log = 0;  // persisted or not
  uint64_t ready_passes = 0;
  uint64_t persisted_entries = 0;
  core::Role role = core::Role::kFollower;
  // A leader that has applied an entry of its own term, and so every write that was ever answered.
  bool leads_with_all_applied = false;
  // Until then nobody else leads, and its state is the newest that there is.
  std::chrono::steady_clock::time_point newest_until = std::chrono::steady_clock::time_point::min();
  // It has applied a configuration that lists it, and goes on applying. One that never has, was
  // removed, or cannot go on lacks writes that it will not get.
  bool is_member = false;

  // Only in an answer to `RaftNode::status`.
  uint64_t log_bytes = 0;                           // of the entries behind the last snapshot
  uint64_t image_bytes = 0;                         // of that snapshot's image
  std::vector<core::MemberProgress> progress = {};  // of the other members, on a leader
};

// The same for readers that must not wait. Two fields may come from different moments, but whoever
// has been answered a write sees `committed` and `applied` at or beyond it.
class SharedStatus {
 public:
  std::optional<NodeId> leader_id() const {
    return has_leader_ ? std::optional(leader_id_.load()) : std::nullopt;
  }
  Term term() const { return term_; }
  Index applied() const { return applied_; }
  Index committed() const { return committed_; }
  Index last_log() const { return last_log_; }
  bool is_leader() const { return is_leader_; }
  bool leads_with_all_applied() const { return leads_with_all_applied_; }
  bool is_member() const { return is_member_; }
  // It can write or apply no more, until the next start.
  bool has_stopped() const { return has_stopped_; }
  // Whether a read that begins now may go by this member's state alone. The driver may be held up,
  // by its disk or with the whole process, so the caller looks at the clock.
  bool has_newest_state() const { return std::chrono::steady_clock::now() < newest_until_.load(); }

  // By the driver.
  void publish(const Status& status) {
    constexpr auto kOrder = std::memory_order_release;
    if (status.leader_id) leader_id_.store(*status.leader_id, kOrder);
    has_leader_.store(status.leader_id.has_value(), kOrder);
    term_.store(status.term, kOrder);
    last_log_.store(status.last_log, kOrder);
    committed_.store(status.committed, kOrder);
    raise_applied(status.applied);
    is_leader_.store(status.role == core::Role::kLeader, kOrder);
    leads_with_all_applied_.store(status.leads_with_all_applied, kOrder);
    newest_until_.store(status.newest_until, kOrder);
    is_member_.store(status.is_member, kOrder);
  }
  // One that has stopped leads no more, falls behind, and must not send anybody to itself.
  void stopped() {
    if (is_leader_) has_leader_ = false;
    is_leader_ = leads_with_all_applied_ = is_member_ = false;
    has_stopped_ = true;
    newest_until_ = std::chrono::steady_clock::time_point::min();
  }

  // Also by the apply thread, which answers proposers before the driver knows of it.
  void raise_applied(Index index) {
    Index known = applied_;
    while (known < index && !applied_.compare_exchange_weak(known, index)) {
    }
  }

 private:
  std::atomic<NodeId> leader_id_ = 0;
  std::atomic<bool> has_leader_ = false;
  std::atomic<Term> term_ = 0;
  std::atomic<Index> applied_ = 0;
  std::atomic<Index> committed_ = 0;
  std::atomic<Index> last_log_ = 0;
  std::atomic<bool> is_leader_ = false;
  std::atomic<bool> leads_with_all_applied_ = false;
  std::atomic<std::chrono::steady_clock::time_point> newest_until_ =
      std::chrono::steady_clock::time_point::min();
  std::atomic<bool> is_member_ = false;
  std::atomic<bool> has_stopped_ = false;
};

}  // namespace kelbrant::raft
