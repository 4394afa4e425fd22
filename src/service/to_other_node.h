// A caller who reaches only this node, such as a browser, can have it pass on a call to another
// one: that which leads the group, as the refusal of the first attempt has said. The header
// `kelbrant-node` names it by its id.

#pragma once

#include <functional>
#include <memory>

#include "edge/call.h"
#include "edge/routes.h"
#include "edge/status.h"
#include "service/cluster_peers.h"

namespace kelbrant::service {

using Handler = std::function<edge::Result<>(edge::RawCall&)>;

// The handler of a method that takes one request, for calls with that header as well. The other
// node checks the caller's rights itself.
Handler or_pass_on(std::shared_ptr<const ClusterPeers> peers, const edge::Route& route);

}  // namespace kelbrant::service
