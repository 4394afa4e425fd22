#include "edge/metrics.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer(Node& node) {
  node.handles.add(std::make_shared<edge::RpcMetrics>());
  return {};
}

}  // namespace

StepFile rpc_metrics_step() { return {Step::kRpcMetrics, Runs::kEverywhere, offer}; }

}  // namespace kelbrant::node
