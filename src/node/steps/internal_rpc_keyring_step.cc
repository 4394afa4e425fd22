#include "meta/meta_group.h"
#include "meta/meta_keyring.h"
#include "node/bring_up.h"
#include "raft/net/shard_host.h"

namespace kelbrant::node {
namespace {

StartResult<> install(Node& node) {
  const auto keyring =
      std::make_shared<meta::MetaKeyring>(node.handles.require<meta::MetaGroup>()->store);
  node.handles.require<raft::ShardHost>()->install_internal_rpc_keyring(keyring);
  return {};
}

}  // namespace

StepFile internal_rpc_keyring_step() {
  return {Step::kInternalRpcKeyring, Runs::kInClusters, install};
}

}  // namespace kelbrant::node
