// A node of a cluster, which may be the only one: a replica of the meta group and of every owner
// shard. The data directory holds:
//
//   dod-raft   the logs and images of all groups
//   meta       the state that all nodes agree on
//   data-1...  the shards
//   node-id    whose directory this is
//   members    who has copies of these (known_members.h)

#pragma once

#include "node/bring_up.h"

namespace kelbrant::node {

// Opens the groups, to be called before `bring_up`. They neither send nor receive anything yet.
Result<> open_cluster_node(Node& node);

}  // namespace kelbrant::node
