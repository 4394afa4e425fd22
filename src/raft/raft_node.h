// The handle of one running Raft group on this node. The group has a driver thread, which talks to
// the other members and writes the log, and an apply thread, which owns the state machine.
// docs/groups.md tells what is durable when, and how a group comes back after a crash.
//
// Any number of threads may share a handle. The methods that return a `Result` wait for the group's
// answer, "raft driver stopped" at the latest. A caller that must not wait, or not for ever, posts
// the same request to `inbox()` with a `Reply` of its own.

#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "base/bytes.h"
#include "base/threads/thread.h"
#include "raft/applier.h"
#include "raft/config.h"
#include "raft/error.h"
#include "raft/mailbox.h"
#include "raft/raft_store.h"
#include "raft/reply.h"
#include "raft/snapshot_store.h"
#include "raft/status.h"
#include "raft/transport.h"
#include "raft/types.h"
#include "wire/pb/effects.h"
#include "wire/pb/meta.h"

namespace kelbrant::raft {

// All that a member is made of.
struct GroupParts {
  NodeId node = 0;
  GroupId group = 0;
  // The voters of a member that has no stored configuration yet. A new group first leads once all
  // of them are up.
  std::vector<NodeId> peers;

  std::shared_ptr<RaftStore> store;
  std::shared_ptr<SnapshotStore> snapshots;
  std::unique_ptr<RaftApplier> applier;

  Mailbox mailbox = {};
  // Called with the configuration at the start, with that of a new group before its first entry is
  // acknowledged, and after each change before anything is applied that lies behind it. If it
  // fails, the member stops.
  std::function<Outcome<>(const ConfState&)> remember_members = nullptr;
  std::shared_ptr<MessageSink> sink = std::make_shared<NullSink>();
  std::shared_ptr<SnapshotFetcher> fetcher = std::make_shared<NoSnapshotFetcher>();

  core::Config config = driver_config(node);
  uint64_t max_message_bytes = kMaxMessageBytes;
};

class RaftNode {
 public:
  // Brings the log and the state machine into step, then starts the threads.
  static Result<std::shared_ptr<RaftNode>> spawn(GroupParts parts);

  ~RaftNode();

  NodeId node_id() const { return node_id_; }
  GroupId group_id() const { return group_id_; }
  bool is_meta_group() const { return is_meta_group_; }
  const Inbox& inbox() const { return inbox_; }

  // These never wait. After the group has stopped they keep their last values, but `is_leader` is
  // false.
  const SharedStatus& shared_status() const { return *status_; }
  Index applied() const { return status_->applied(); }
  Index committed() const { return status_->committed(); }
  bool is_leader() const { return status_->is_leader(); }

  // Answered once the command is durable on a majority and applied here.
  Result<Applied> propose_meta(const pb::MetaCommand& command) const;
  void propose_meta(const pb::MetaCommand& command, Reply<Applied> reply) const;
  // The same for a batch, which must have the origin that its writer may use.
  void propose_data(const pb::EffectsBatch& batch, Reply<Applied> reply,
                    pb::WriteOrigin origin = pb::WriteOrigin::kNormal) const;

  // A linearizable read: answered once this member has applied all that was committed before the
  // call. For `Reader::kLeader` it fails with `kNotLeader` as soon as the member does not lead.
  Result<Index> read_index(std::chrono::nanoseconds timeout,
                           Reader reader = Reader::kAnyMember) const;

  // Answered with the new configuration once it is stored and in force here.
  Result<ConfState> propose_conf_change(DodConfChange change) const;

  // Both are answered when the attempt begins, whatever comes of it.
  Result<> campaign() const;
  Result<> transfer_leader(NodeId target) const;

  // Stages an image of all that is committed, drops the log up to there, and answers that index.
  // The group goes on meanwhile.
  Result<Index> compact() const;

  Result<Status> status() const;
  Result<ConfState> conf_state() const;

  // Returns when the group's threads have ended and it has let go of its stores. In a callback on
  // one of those threads, which cannot wait for themselves, it only tells them to stop.
  void stop_and_join();

 private:
  explicit RaftNode(const GroupParts& parts);

  const NodeId node_id_;
  const GroupId group_id_;
  const bool is_meta_group_;
  const Inbox inbox_;
  const std::shared_ptr<SharedStatus> status_ = std::make_shared<SharedStatus>();
  Thread driver_;
  std::once_flag joined_;
};

}  // namespace kelbrant::raft
