// What the threads that run only on the meta group's leader need of the group. For everybody else
// there is meta_group.h.

#pragma once

#include <memory>
#include <utility>

#include "raft/raft_node.h"
#include "wire/pb/meta.h"

namespace kelbrant::meta {

class MetaHandle {
 public:
  virtual ~MetaHandle() = default;

  // Whether this node leads the group and its store has every acknowledged write. Never waits.
  virtual bool is_meta_leader() const = 0;

  // Waits until the command is applied here. On a node that does not lead it fails at once; for
  // commands from anywhere, and for their replies, there is `MetaProposer`.
  virtual raft::Result<> propose(const pb::MetaCommand& command) = 0;
};

class RaftMetaHandle final : public MetaHandle {
 public:
  explicit RaftMetaHandle(std::shared_ptr<raft::RaftNode> node) : node_(std::move(node)) {}

  bool is_meta_leader() const override { return node_->shared_status().leads_with_all_applied(); }

  raft::Result<> propose(const pb::MetaCommand& command) override {
    TRY(node_->propose_meta(command));
    return {};
  }

 private:
  const std::shared_ptr<raft::RaftNode> node_;
};

}  // namespace kelbrant::meta
