// The status of one member of a Raft group.

#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <vector>

#include "raft/core/ready.h"
#include "raft/lease_clock.h"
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
  // The end of the leader lease: until then no other member leads, or has newer state.
  LeaseClock::time_point newest_until = LeaseClock::time_point::min();
  // The member has applied a configuration that lists it, and still applies entries. One that was
  // never added, was removed, or has failed lacks writes that it will not get.
  bool is_member = false;
  // Such a member has had the group's newest state since it was started.
  bool has_caught_up = false;
  // Until then the state of this member is at most 10 s old.
  LeaseClock::time_point current_until = LeaseClock::time_point::min();

  // Only in an answer to `RaftNode::status`.
  uint64_t log_bytes = 0;                           // of the entries behind the last snapshot
  uint64_t image_bytes = 0;                         // of that snapshot's image
  std::vector<core::MemberProgress> progress = {};  // of the other members, on a leader
};

// An atomic copy for readers that must not wait. Two fields may come from different moments, but
// once a write is answered, `committed` and `applied` have reached it.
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
  // Whether this member has all that it can know of the group's state. If it is cut off, that may
  // be old.
  bool has_caught_up() const { return has_caught_up_; }
  // Whether this member's state is new enough to be read without asking others. One that is cut
  // off, or was removed and never heard of it, still takes itself for a member.
  bool is_current() const { return LeaseClock::now() < current_until_.load(); }
  // The member can write or apply no more until it is restarted.
  bool has_stopped() const { return has_stopped_; }
  // Whether the leader lease lets a read that begins now use this member's state alone. Checked
  // here against the clock, as a stalled driver could not end the lease in time.
  bool has_newest_state() const { return LeaseClock::now() < newest_until_.load(); }

  // Called by the driver.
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
    has_caught_up_.store(status.has_caught_up, kOrder);
    current_until_.store(status.current_until, kOrder);
  }
  // A stopped member falls behind, so it no longer names itself as the leader.
  void stopped() {
    if (is_leader_) has_leader_ = false;
    is_leader_ = leads_with_all_applied_ = is_member_ = has_caught_up_ = false;
    has_stopped_ = true;
    newest_until_ = current_until_ = LeaseClock::time_point::min();
  }

  // Also called by the apply thread, which answers proposers before the driver hears of the batch.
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
  std::atomic<LeaseClock::time_point> newest_until_ = LeaseClock::time_point::min();
  std::atomic<bool> is_member_ = false;
  std::atomic<bool> has_caught_up_ = false;
  std::atomic<LeaseClock::time_point> current_until_ = LeaseClock::time_point::min();
  std::atomic<bool> has_stopped_ = false;
};

}  // namespace kelbrant::raft
