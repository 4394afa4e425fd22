// Bulk deletion of all that a group owns, of one category of data, or of an installed pack. The
// shard's leader looks for the rows outside the write gate, and commits small batches that name
// them (graph/apply/wipe_rows.h). So neither its memory nor the time that other writers wait
// depends on how much is deleted.
//
// A wipe is not atomic: if it breaks off, a part is gone, and repeating it deletes the rest.

#pragma once

#include <cstdint>

#include "exec/engine.h"
#include "wire/pb/effects.h"

namespace kelbrant::exec {

bool is_wipe(const pb::EffectsBatch& batch);

// Fails with `kFailedPrecondition` if the wipe of a graph or of its vectors would meet records of
// installed packs, which no wipe changes.
Result<> check_wipe(const storage::Store& store, uint32_t shard, const pb::Effect& wipe);

// Checks and runs each wipe of the batch; the batch itself is not committed. Afterwards, all that
// they name and that existed at the call is gone.
Result<graph::ApplyReply> commit_wipe(Engine& engine, const pb::EffectsBatch& batch);

// For a writer who deletes the node: deletes its edges, for as long as it belongs to the same
// owner. Fails if it then has no fewer than before: others add as many, or its rows are damaged.
Result<> wipe_edges(Engine& engine, const Writer& writer, const CrowdedNode& node);

// Deletes the records of a pack, and its file.
Result<> wipe_pack(Engine& engine, uint64_t scope);

}  // namespace kelbrant::exec
