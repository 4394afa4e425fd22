// Decides which nodes vote on each owner shard, and which of them should lead it: as many nodes as
// are asked for, in different availability zones where there are enough, and each with its fair
// share. What was decided before is changed only as far as it must be.
//
// The placer just records what it wants. The leader of each shard's group then moves the voters
// there (membership.h), and the leader balancer the leadership.

#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

#include "meta/rows.h"

namespace kelbrant::meta {

struct PlacementView {
  std::vector<pb::ReplicaPlacement> nodes;  // those that are up
  std::vector<uint32_t> shards;             // like the nodes, in ascending order
  // What is stored for each shard.
  std::map<uint32_t, std::vector<uint64_t>> desired_replicas;
  std::map<uint32_t, uint64_t> desired_leaders;
};

// Without any nodes until the cluster is settled.
Result<PlacementView> read_placement_view(const Store& store);

using Placement = std::map<uint32_t, std::vector<pb::ReplicaPlacement>>;

// Empty if there are no nodes or no shards.
Placement compute_placement(const PlacementView& view, size_t replication_factor);
std::map<uint32_t, uint64_t> compute_leaders(const Placement& placement, const PlacementView& view);

// What is to be stored anew. Nothing, once it is stored and nothing else has changed.
std::vector<pb::MetaCommand> next_placement_proposal(const PlacementView& view,
                                                     size_t replication_factor);

// For `decide_while_leading`.
struct Placer {
  static Result<std::vector<pb::MetaCommand>> decide(const Store& store);
};

}  // namespace kelbrant::meta
