// Writes the chosen records of a pack into a group as memory of its own. The copy of a record
// always has the same uuid in the same group, so a fork that is repeated finds what it has done: a
// copy that is there as it would be written stays, and one that the group has changed is never
// touched.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "exec/error.h"
#include "graph/schema.h"
#include "pack/fault.h"
#include "pack/fork/selection.h"
#include "rivize/txn.h"
#include "storage/store.h"
#include "wire/pb/effects.h"

namespace kelbrant::pack {

// What all copies of one fork have in common.
struct Fork {
  Fork(const pb::ForkPackRequest& request, const pb::InstalledPack& pack, int64_t at_us);

  std::string group_id;
  std::string operation_id;
  Bytes pack_cid;
  std::string version;  // of the pack
  std::string origin;   // who answers for the copies
  int64_t forked_at_us = 0;
};

// A builder that refuses notes here why, since the engine passes on only texts: FORK_CONFLICT where
// something else is stored in place of a copy, or LIMIT_EXCEEDED for too many new names or a copy
// that no group can store.
using Refusal = std::optional<wire::Status>;

// Reads the store as it is inside the write gate, once for as many records as it copies.
class RecordCopier {
 public:
  RecordCopier(const storage::Store& store, uint32_t shard, const Fork& fork,
               graph::SchemaCache& schemas);

  // Adds the copy to the batch, unless it is there.
  exec::Result<> copy(const SelectedRecord& record, pb::EffectsBatch& batch, Refusal& refusal);

 private:
  exec::Result<pb::NodeRecord> copy_node(pb::NodeRecord node, const SelectedRecord& record) const;
  exec::Result<pb::EdgeRecord> copy_edge(pb::EdgeRecord edge, const SelectedRecord& record) const;

  const storage::Store& store_;
  const uint32_t shard_;
  const Fork& fork_;
  graph::SchemaCache& schemas_;
  rivize::Txn txn_;
  std::optional<graph::SchemaRegistry> names_;
};

// The records that have no copy yet. Fails if one of them could not be copied, so that a fork which
// cannot end does not begin. For a large pack this takes a while, so no other writer may have to
// wait for it.
exec::Result<std::vector<const SelectedRecord*>> missing_copies(
    const storage::Store& store, uint32_t shard, const Fork& fork,
    std::span<const SelectedRecord> records, graph::SchemaCache& schemas, Refusal& refusal);

// Records that are copied in one batch, between which others write.
using ForkPage = std::span<const SelectedRecord* const>;
ForkPage first_page(ForkPage records);

exec::Result<pb::EffectsBatch> build_fork_page(const storage::Store& store, uint32_t shard,
                                               const Fork& fork, ForkPage page,
                                               graph::SchemaCache& schemas, Refusal& refusal);

// The marker that lets a fork be finished later, and the time that all its copies carry: that of
// the first attempt.
exec::Result<std::pair<pb::EffectsBatch, int64_t>> build_fork_marker(const storage::Store& store,
                                                                     uint32_t shard,
                                                                     const Fork& fork,
                                                                     Refusal& refusal);

}  // namespace kelbrant::pack
