// What installs and removals make of a failure to write to the shard that holds a pack's records.

#pragma once

#include <cstdint>

#include "cluster/coordinator.h"
#include "exec/engine_error.h"
#include "pack/fault.h"

namespace kelbrant::pack {

// If the node leads the shard no longer, whom the client has to ask; else kInstallIncomplete.
PackInstallError map_graph_proposal_error(const cluster::Coordinator& coordinator, uint32_t shard,
                                          const exec::EngineError& error);

}  // namespace kelbrant::pack
