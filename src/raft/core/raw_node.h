// One member of a Raft group, as a pure state machine: no I/O, no clock, no threads. Its owner
// feeds it ticks, messages and requests from one thread at a time, and does the work that results:
//
//   while (node.has_ready()) {
//     Ready ready = TRY(node.ready());
//     send(ready.early_messages), queue_for_apply(ready.committed_entries);
//     if (ready.must_sync) write(ready.snapshot, ready.entries, *ready.hard_state);
//     send(ready.late_messages);
//     LightReady light = TRY(node.advance_append());
//     send(light.messages), queue_for_apply(light.committed_entries);
//   }
//
// Everything that came in since the last pass shares its write and its messages. Entries are
// applied at the owner's pace and reported with `apply_change` and `advance_apply_to`.
// docs/consensus.md has the rules and their reasons.

#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "raft/core/config.h"
#include "raft/core/error.h"
#include "raft/core/message.h"
#include "raft/core/ready.h"
#include "raft/core/storage.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

class RawNode {
 public:
  // Starts as a follower. The storage outlives the node; that of a new member holds just the
  // configuration that lists its peers as voters.
  static Result<RawNode> create(const Config& config, Storage& storage);

  RawNode(RawNode&&) noexcept;
  RawNode& operator=(RawNode&&) noexcept;
  ~RawNode();

  void tick();

  // Takes a message from the network. The node remains usable after an error.
  Result<> step(Message message);

  // Lets the election timeout pass now. Even a lone voter leads only after the next pass, when its
  // vote is durable.
  void campaign();

  // Both return the new entry's index, and fail with `kNotLeader` or `kTransferring`; a change also
  // with `kChangeInFlight` or `kInvalidChange`.
  Result<Index> propose(Bytes command, std::optional<Context> context = {});
  Result<Index> propose_change(std::vector<Change> changes, std::optional<Context> context = {});

  // Requests a `ReadState` from the leader, repeatedly until it comes or `forget_read` is called.
  // Every read needs a new context, even after a restart, or it could get an older read's answer.
  void read_index(const Context& context);
  void forget_read(const Context& context);

  // Hands the leadership to another voter. Does nothing on a follower, for any other target, or for
  // one that could not serve soon, as it has much to apply.
  void transfer(NodeId target);

  // The transport could not deliver a message to this member.
  void unreachable(NodeId peer);

  // Stops leading and never stands for election again; the member still votes and replicates.
  void resign();

  // From `ready` until `advance_append`, which says that its write is durable, only the getters,
  // `advance_apply_to` and `resign` may be called. Both fail only if the storage does, and the node
  // is of no further use then.
  bool has_ready() const;
  Result<Ready> ready();
  Result<LightReady> advance_append();

  // Applies the membership change of a committed entry, once all entries before it are applied. The
  // caller makes the result durable before it applies anything behind the entry, and before the
  // next `ready`. A change at or below the configuration's index changes nothing; one that fails,
  // fails on every member alike and is skipped.
  Result<ConfState> apply_change(const Entry& entry);

  // Everything up to this index, which was handed out as an entry or a snapshot, is applied.
  void advance_apply_to(Index index);

  NodeId id() const;
  Role role() const;
  std::optional<NodeId> leader_id() const;
  Term term() const;
  std::optional<NodeId> vote() const;
  Index applied() const;
  Index committed() const;
  Index persisted() const;
  Index last_index() const;
  const ConfState& conf_state() const;
  // Heartbeats are numbered from 1 in each term: the newest that this leader has sent, and the
  // newest that a quorum has answered. Both are 0 on other members. The second is the largest
  // number for a lone voter, and 0 once this leader has told another to take over.
  uint64_t heartbeat_round() const;
  uint64_t answered_round() const;
  // Whether this member may lack entries that it has acknowledged.
  bool is_in_doubt() const;
  // The voters that must vote before this one can lead, as too many others are in doubt.
  std::vector<NodeId> awaited() const;
  // Of the other members. Empty unless this one leads.
  std::vector<MemberProgress> progress() const;

 private:
  struct State;
  explicit RawNode(std::unique_ptr<State> state);

  std::unique_ptr<State> state_;
};

}  // namespace kelbrant::raft::core
