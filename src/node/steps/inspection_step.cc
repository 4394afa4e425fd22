// A node without a cluster shows itself to operators as a cluster of one.

#include "base/build_info/build_info.h"
#include "meta/initial_placement.h"
#include "meta/routing.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_inspection(Node& node) {
  if (node.handles.find<meta::RoutingCache>()) return {};
  const uint32_t shard = node.shards.front()->shard();
  const pb::NodeInfo self{.addr = node.config.listen,
                          .status = pb::NodeStatus::kUp,
                          .build = std::string(build_info::line())};
  node.handles.add(std::make_shared<meta::RoutingCache>(
      meta::seed_multishard_routing_table({self}, std::span(&shard, 1))));
  return {};
}

}  // namespace

StepFile inspection_step() {
  return {Step::kInspectionService, Runs::kEverywhere, offer_inspection};
}

}  // namespace kelbrant::node
