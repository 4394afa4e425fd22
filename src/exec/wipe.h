// How a shard's leader deletes much: all that a group owns, one category of data, or what an
// installed pack has brought. Every replica deletes what it is told row by row (graph/apply/
// wipe_rows.h), in small batches, so that neither memory nor the wait of other writers depends on
// how much there is. What is to go is looked for outside the write gate.
//
// If it ends halfway, a part is gone, and the same wipe again takes the rest.

#pragma once

#include <cstdint>

#include "exec/engine.h"
#include "wire/pb/effects.h"

namespace kelbrant::exec {

bool is_wipe(const pb::EffectsBatch& batch);

// No wipe deletes records of installed packs. Fails with `ImmutablePackRecord` if that of a graph
// would meet some.
graph::Result<> check_wipe(const storage::Store& store, uint32_t shard, const pb::Effect& wipe);

// Does what each wipe of the batch asks for, unless the check fails. The batch itself is not
// committed. All that was there at the call is gone afterwards.
EngineResult<graph::ApplyReply> commit_wipe(Engine& engine, const pb::EffectsBatch& batch);

// Deletes the records of a pack, and its file.
EngineResult<> wipe_pack(Engine& engine, uint64_t scope);

}  // namespace kelbrant::exec
