// The shard that holds a pack's records, as installs and removals write to it.

#pragma once

#include <cstdint>
#include <memory>

#include "cluster/coordinator.h"
#include "exec/engine.h"
#include "exec/engine_error.h"
#include "pack/fault.h"

namespace kelbrant::pack {

// Its engine, if this node leads it. Otherwise the answer tells the client whom to ask.
InstallResult<std::shared_ptr<exec::Engine>> resolve_engine(const cluster::Coordinator& coordinator,
                                                            uint32_t shard);

// What a commit that failed there means for the pack: the same answer if the node leads the shard
// no longer, else kInstallIncomplete.
PackInstallError map_graph_proposal_error(const cluster::Coordinator& coordinator, uint32_t shard,
                                          const exec::EngineError& error);

}  // namespace kelbrant::pack
