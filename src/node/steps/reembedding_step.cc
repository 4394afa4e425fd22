// Replaces the stored vectors when the cluster gets another embedder.

#include "inference/debug_logged_backend.h"
#include "node/bring_up.h"
#include "service/reembed/reembedder.h"

namespace kelbrant::node {
namespace {

StartResult<> start_reembedding(Node& node) {
  const auto roles = node.handles.require<inference::SharedRoleRegistry>();
  node.keep<service::Reembedder>(service::ReembedSources{
      .coordinator = node.handles.require<cluster::Coordinator>(),
      .leadership = node.handles.require<raft::ShardHost>(),
      .config = node.handles.require<const service::ModelConfig>(),
      .roles = roles,
      .embedder = inference::DebugLoggedBackend::wrap(inference::build_live_role_backend(roles),
                                                      node.handles.find_or(noop_sink()))});
  return {};
}

}  // namespace

StepFile reembedding_step() { return {Step::kReembedding, Runs::kInClusters, start_reembedding}; }

}  // namespace kelbrant::node
