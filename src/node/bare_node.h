// A node without a cluster: one shard with a log of its own, and the methods that agents call. It
// neither enriches nor consolidates what it stores, and has no access control.

#pragma once

#include "node/bring_up.h"

namespace kelbrant::node {

// To be called before `bring_up`.
Result<> open_bare_node(Node& node);

}  // namespace kelbrant::node
