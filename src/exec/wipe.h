// How a shard's leader commits a wipe. One effect names all that is to go, and every replica
// deletes it in one transaction, which waits in memory until it is complete. So most of a large
// graph goes before, in ordinary batches, and other writers get their turn between them.
//
// All of it goes through the write gate: whoever has read a record that is wiped meanwhile cannot
// put it back. If it ends halfway, a part is gone, and the same wipe again takes the rest.

#pragma once

#include <optional>

#include "exec/engine.h"
#include "graph/inspect/counts.h"
#include "wire/pb/effects.h"

namespace kelbrant::exec {

bool is_wipe(const pb::EffectsBatch& batch);

// The first part of a wipe, if it is one of a large graph; its effect must follow. Deletes nothing
// if that would be refused. Returns the counts (graph/inspect/counts.h) from before, or nothing if
// there was no need for it.
EngineResult<std::optional<graph::Counts>> wipe_bulk(Engine& engine, const pb::Effect& wipe);

// The whole of it, for a batch with such effects.
EngineResult<graph::ApplyReply> commit_wipe(Engine& engine, const pb::EffectsBatch& batch);

}  // namespace kelbrant::exec
