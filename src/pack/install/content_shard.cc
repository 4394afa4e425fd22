#include "pack/install/content_shard.h"

#include <utility>

#include "exec/engine.h"

namespace kelbrant::pack {

PackInstallError map_graph_proposal_error(const cluster::Coordinator& coordinator, uint32_t shard,
                                          const Error& error) {
  if (error.code() != Error::kNotLeader) return pb::PackErrorCode::kInstallIncomplete;
  if (auto route = coordinator.route_exact_shard(shard); !route) return std::move(route).error();
  // This node leads again, and the client only has to repeat the call.
  return cluster::routing_stale_status(coordinator.place_of_content({}).routing_epoch);
}

}  // namespace kelbrant::pack
