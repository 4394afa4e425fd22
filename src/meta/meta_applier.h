// The meta group as a Raft state machine: applies its commands to the node's meta store, and
// publishes the routing that follows from them.

#pragma once

#include <memory>
#include <string>

#include "base/files/file.h"
#include "meta/routing.h"
#include "raft/applier.h"
#include "storage/store.h"

namespace kelbrant::meta {

class MetaApplier final : public raft::RaftApplier {
 public:
  // The file system is that of the staging store.
  MetaApplier(std::shared_ptr<Store> store, std::shared_ptr<RoutingCache> routing,
              FileSystem& files = FileSystem::real());

  bool is_meta_group() const override { return true; }
  raft::Outcome<raft::SnapshotMeta> durable_marker() override;

  // The reply is an encoded `MetaReply`.
  raft::Outcome<Bytes> apply(const raft::Entry& entry) override;

  // Publishes the routing once for a whole batch, so that nobody routes by an intermediate state.
  raft::Outcome<> on_applied_batch() override;

  raft::Outcome<> advance_marker(const raft::SnapshotMeta& to) override;
  raft::Outcome<WriteImage> open_snapshot() override;
  raft::Outcome<> restore_from_file(const std::string& path) override;

 private:
  Result<> republish_routing();

  const std::shared_ptr<Store> store_;
  const std::shared_ptr<RoutingCache> routing_;
  FileSystem& files_;
};

}  // namespace kelbrant::meta
