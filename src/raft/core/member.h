// A member's term, vote, role and configuration: the elections, and which message goes to its log
// as a follower or to its `Leader`. `RawNode` has the promises of the calls it passes on.

#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <vector>

#include "base/random.h"
#include "raft/core/config.h"
#include "raft/core/error.h"
#include "raft/core/leader.h"
#include "raft/core/log.h"
#include "raft/core/message.h"
#include "raft/core/outbox.h"
#include "raft/core/ready.h"
#include "raft/core/storage.h"

namespace kelbrant::raft::core {

class Member {
 public:
  // The log and the outbox outlive it.
  Member(const Config& config, const InitialState& stored, Log& log, Outbox& outbox);
  Member(const Member&) = delete;
  Member& operator=(const Member&) = delete;

  void tick();
  Result<> step(Message message);
  void campaign();
  void read_index(const Context& context);
  // False if no index is awaited for it.
  bool forget_read(const Context& context) { return reads_.erase(context) > 0; }
  void resign();
  Result<> apply_change(Index index, const ConfChange& change);
  // The hard state and all of the log are durable as they stand.
  void finish_write();

  NodeId id() const { return config_.id; }
  const ConfState& conf() const { return conf_; }
  HardState hard_state() const { return {term_, vote_, log_.committed()}; }
  SoftState soft_state() const { return {leader_id_, role_}; }
  // Null unless it leads.
  Leader* leading() { return leading_ ? &*leading_ : nullptr; }

 private:
  Result<> dispatch(Message message);
  Result<> follow(Message message);
  void answer_outdated(const Message& message);
  void learn_commit(const Message& message);

  void ask(const Context& read);
  void ask_again();

  bool has_live_leader() const;
  bool would_vote_for(const Message& request) const;
  void answer_vote_request(const Message& request);
  void offer_entries(const Message& request, Message& refusal) const;
  Result<> take_offered_entries(Message refusal);

  bool may_campaign() const;
  void start_pre_vote();
  void start_election(bool transfer);
  void request_votes(MessageType type, Term term, bool transfer);
  void count_vote(NodeId voter);
  bool has_won() const;

  void enter_term(Term term);
  void become(Role role);
  void send(NodeId to, Term term, Message message);
  void send_with_commit(NodeId to, Term term, Message message);

  const Config config_;
  Log& log_;
  Outbox& outbox_;
  Random random_;

  Term term_;
  std::optional<NodeId> vote_;
  ConfState conf_;
  Role role_ = Role::kFollower;
  std::optional<NodeId> leader_id_;
  std::optional<Leader> leading_;
  std::vector<NodeId> votes_;  // for this member, in its present pre-vote or election
  uint64_t quiet_ticks_ = 0;   // since it heard from the leader, voted or changed its role
  uint64_t timeout_ticks_ = 0;
  // For so long nobody becomes leader with its vote. A later term does not end that: the leader
  // that it has answered may not know of one.
  uint64_t loyal_ticks_ = 0;

  std::set<Context> reads_;   // of this member, as long as they have no index
  uint64_t asked_ticks_ = 0;  // since it last asked for all of them
  bool resigned_ = false;
};

}  // namespace kelbrant::raft::core
