// Makes operations on packs idempotent: each fork leaves a marker, and each cleanup a receipt.

#pragma once

#include <optional>

#include "graph/applied.h"
#include "graph/apply/context.h"

namespace kelbrant::graph {

// Writing the same marker again does nothing; another one under its id makes the batch invalid.
Result<> put_pack_fork_marker(ApplyContext& ctx, const pb::PutPackForkMarker& marker);
Result<std::optional<pb::PutPackForkMarker>> read_pack_fork_marker(const Store& store,
                                                                   uint32_t shard,
                                                                   const Uuid16& marker);

// The reply that an identical batch got, if one has been applied.
Result<std::optional<ApplyReply>> read_pack_cleanup_receipt(rivize::Txn& txn, const Store& store,
                                                            uint32_t shard,
                                                            const pb::EffectsBatch& batch);
Result<> record_pack_cleanup_receipt(rivize::Txn& txn, const Store& store, uint32_t shard,
                                     const pb::EffectsBatch& batch, ApplyReply reply);

}  // namespace kelbrant::graph
