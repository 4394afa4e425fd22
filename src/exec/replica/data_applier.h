// The state machine of a data group: each command is an `EffectsBatch` for one shard's store.
//
// An invalid batch is rejected, on every replica alike: only the applied marker advances, and the
// proposer is told why. An error of this node's disk or data is a failure: the entry stays
// unapplied, and is applied again at the next start.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/files/file.h"
#include "graph/apply/batch.h"
#include "raft/applier.h"
#include "storage/store.h"
#include "wire/pb/effects.h"

namespace kelbrant::exec {

class DataApplier final : public raft::RaftApplier {
 public:
  // `machine` serves this shard alone. `files` is the file system of the snapshot images.
  static raft::Outcome<std::unique_ptr<DataApplier>> create(
      std::shared_ptr<storage::Store> store, uint32_t shard,
      std::shared_ptr<graph::StateMachine> machine, FileSystem& files = FileSystem::real());

  raft::Outcome<raft::SnapshotMeta> durable_marker() override;

  // The reply is an encoded `ApplyReplyMsg`.
  raft::Outcome<Bytes> apply(const raft::Entry& entry) override;

  // Writes the commits that `apply` has deferred to the store's log.
  raft::Outcome<> on_applied_batch() override;

  raft::Outcome<> advance_marker(const raft::SnapshotMeta& to) override;
  raft::Outcome<WriteImage> open_snapshot() override;
  raft::Outcome<> restore_from_file(const std::string& path) override;

 private:
  DataApplier(std::shared_ptr<storage::Store> store, uint32_t shard,
              std::shared_ptr<graph::StateMachine> machine, FileSystem& files);

  raft::Outcome<Bytes> reject_committed(const graph::AppliedMarker& marker,
                                        std::string_view reason);
  // The log says how many episodes await enrichment, and what was `done` with them.
  raft::Outcome<> rebuild(std::string_view done);

  const std::shared_ptr<storage::Store> store_;
  const uint32_t shard_;
  const std::shared_ptr<graph::StateMachine> machine_;
  FileSystem& files_;
};

}  // namespace kelbrant::exec
