// Proposes commands to the meta group from any node, whichever one leads the group. Services use it
// to change the cluster's state.

#pragma once

#include "raft/error.h"
#include "raft/net/shard_host.h"
#include "wire/pb/meta.h"

namespace kelbrant::meta {

class MetaProposer {
 public:
  virtual ~MetaProposer() = default;

  // Waits until the command is applied, and also this node's store shows it. The reply may be a
  // conflict. After a failure the command may still have been applied.
  virtual raft::Outcome<pb::MetaReply> propose_with_reply(const pb::MetaCommand& command) = 0;

  // The same for a command that cannot be refused, or whose refusal does not matter.
  raft::Outcome<> propose(const pb::MetaCommand& command) {
    TRY(propose_with_reply(command));
    return {};
  }

  // Waits until this node's store shows all that was committed before the call. A change that
  // depends on what is stored begins so: another node may have made the last one. Like a proposal,
  // it does not wait for an election.
  virtual raft::Outcome<> catch_up() { return {}; }
};

// Any number of threads may share one.
class RaftMetaProposer final : public MetaProposer {
 public:
  // The host outlives the proposer.
  explicit RaftMetaProposer(raft::ShardHost& host) : host_(host) {}

  // Proposes here, and if another node leads, once there. It does not wait for an election.
  raft::Outcome<pb::MetaReply> propose_with_reply(const pb::MetaCommand& command) override;
  raft::Outcome<> catch_up() override;

 private:
  raft::Outcome<pb::MetaReply> forward(const pb::MetaCommand& command);

  raft::ShardHost& host_;
};

}  // namespace kelbrant::meta
