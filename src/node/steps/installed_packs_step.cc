// Lets clients remove packs, and the other nodes read those in this node's shards.

#include "node/bring_up.h"
#include "pack/installed/peer_service.h"
#include "pack/installed/remover.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_installed_packs(Node& node) {
  const auto coordinator = node.handles.require<cluster::Coordinator>();
  std::make_shared<pack::PackPeerService>(node.handles.require<raft::ShardHost>(), coordinator)
      ->add_to(node.routes);
  node.handles.add(std::make_shared<const pack::PackRemover>(
      coordinator, pack::PackCatalog(node.handles.require<meta::MetaGroup>())));
  return {};
}

}  // namespace

StepFile installed_packs_step() {
  return {Step::kPackService, Runs::kInClusters, offer_installed_packs};
}

}  // namespace kelbrant::node
