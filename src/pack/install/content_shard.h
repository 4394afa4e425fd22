// What a failed write to the shard that holds a pack's records means to the client.

#pragma once

#include <cstdint>

#include "cluster/coordinator.h"
#include "exec/error.h"
#include "pack/fault.h"

namespace kelbrant::pack {

// A redirect if this node does not lead the shard any more; else kInstallIncomplete.
PackInstallError map_graph_proposal_error(const cluster::Coordinator& coordinator, uint32_t shard,
                                          const Error& error);

}  // namespace kelbrant::pack
