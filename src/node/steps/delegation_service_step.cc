// Keeps the delegations of this node's callers in the store of its first shard.

#include "authz/proofs/delegation_store.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_delegation_service(Node& node) {
  const auto& engine = node.shards.front();
  const std::shared_ptr<const storage::Store> store(engine, &engine->store());
  node.handles.add(std::make_shared<const authz::DelegationStore>(
      store, TRY(node.config.cluster.custodian_anchor())));
  return {};
}

}  // namespace

StepFile delegation_service_step() {
  return {Step::kDelegationService, Runs::kInClusters, offer_delegation_service};
}

}  // namespace kelbrant::node
