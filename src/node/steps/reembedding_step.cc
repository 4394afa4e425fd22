// Replaces the stored vectors when the cluster gets another embedder.

#include "node/bring_up.h"
#include "service/reembed/reembedder.h"

namespace kelbrant::node {
namespace {

StartResult<> start(Node& node) {
  node.keep<service::Reembedder>(service::ReembedSources{
      node.handles.require<cluster::Coordinator>(), node.handles.require<raft::ShardHost>(),
      node.handles.require<const service::ModelConfig>(),
      node.handles.require<inference::SharedRoleRegistry>()});
  return {};
}

}  // namespace

StepFile reembedding_step() { return {Step::kReembedding, Runs::kInClusters, start}; }

}  // namespace kelbrant::node
