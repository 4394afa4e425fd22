// One term of leadership: replication, the commit index, reads, membership proposals and the
// transfer. It exists exactly while its member leads, so nothing of one term leaks into the next.
//
// Requests and replies only change its state; `flush` then sends what has become due. So proposals
// are batched into one append, and reads into one heartbeat.

#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "raft/core/config.h"
#include "raft/core/error.h"
#include "raft/core/log.h"
#include "raft/core/message.h"
#include "raft/core/outbox.h"
#include "raft/core/progress.h"
#include "raft/core/ready.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

class Leader {
 public:
  // Appends the entry that opens the term. The referenced objects outlive the leader.
  Leader(const Config& config, const ConfState& conf, Term term, Log& log, Outbox& outbox);

  void tick();
  // False once no quorum has answered for an election timeout.
  bool has_quorum() const;

  Result<Index> propose(Bytes command, std::optional<Context> context);
  Result<Index> propose_change(std::vector<Change> changes, std::optional<Context> context,
                               Index applied);
  std::vector<MemberProgress> progress() const;
  void read_index(NodeId reader, const Context& context);
  void transfer(NodeId target);
  void unreachable(NodeId id);

  // See `RawNode`.
  uint64_t heartbeat_round() const { return round_; }
  uint64_t answered_round() const;

  // An answer of this term to an append, a snapshot or a heartbeat.
  Result<> handle_reply(const Message& reply);
  void conf_changed();
  // Commits the entries and answers the reads that a quorum has confirmed.
  void advance();

  bool flush_due(Index applied) const;
  StorageResult<> flush(Index applied);

 private:
  struct Peer {
    NodeId id;
    Progress progress;
    uint64_t heard_at;
    uint64_t round = 0;  // the latest heartbeat it has answered
    Index applied = 0;   // as it said then
  };
  struct Read {
    NodeId reader;
    Context context;
    Index index;
    uint64_t round;  // the first heartbeat sent after it arrived
  };
  struct Transfer {
    NodeId target;
    uint64_t give_up_at;
  };

  template <typename ValueOf>
  uint64_t quorum_of(const ConfState& conf, uint64_t own, ValueOf value_of) const;
  Peer* find(NodeId id);
  bool can_serve(const Peer& peer) const;
  void track_members();
  Index append(Entry entry);
  Index append_change(const Entry& change);
  bool leave_joint_due(Index applied) const;
  uint64_t confirmed_round() const;
  void answer_reads();
  bool heartbeat_due() const;
  void hand_over_if_caught_up(const Peer& peer);
  StorageResult<> send_append(Peer& peer);
  StorageResult<> send_snapshot(Peer& peer);
  void send_heartbeats();
  void send(NodeId to, Message message);

  const Config& config_;
  const ConfState& conf_;
  const Term term_;
  Log& log_;
  Outbox& outbox_;

  const Index opening_;  // the first index of this term
  Index pending_change_;
  ConfState next_;  // what the next change in the log makes of the configuration
  std::vector<Peer> peers_;
  std::deque<Read> reads_;
  std::optional<Transfer> transfer_;
  bool has_handed_over_ = false;  // once set, the target may start its election at any time
  uint64_t now_ = 0;              // ticks since the election
  uint64_t round_ = 0;
  uint64_t heartbeat_at_;
};

}  // namespace kelbrant::raft::core
