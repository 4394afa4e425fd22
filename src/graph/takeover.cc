#include "graph/takeover.h"

#include "wire/codec.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {

Result<std::vector<pb::Effect>> take_over(const ShardView& at, const Uuid16& uuid,
                                          const Owner& owner) {
  std::vector<pb::Effect> effects;
  const auto node = TRY(at.find(Cf::kGNode, keys::node_key(at.shard, uuid)));
  if (node && !owner.owns(TRY(wire::decode<pb::NodeAccessProjection>(*node)))) {
    effects.push_back(pb::Effect::delete_node({.uuid = uuid.to_bytes(), .detach = true}));
  }
  // An edge may have the same uuid, and would share its vectors with the node.
  const auto edge = TRY(at.find(Cf::kGEdge, keys::edge_key(at.shard, uuid)));
  if (edge && !owner.owns(TRY(wire::decode<pb::EdgeAccessProjection>(*edge)))) {
    effects.push_back(pb::Effect::delete_edge({.edge_uuid = uuid.to_bytes()}));
  }
  return effects;
}

}  // namespace kelbrant::graph
