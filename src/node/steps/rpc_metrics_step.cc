#include "edge/metrics.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_rpc_metrics(Node& node) {
  node.handles.add(std::make_shared<edge::RpcMetrics>());
  return {};
}

}  // namespace

StepFile rpc_metrics_step() { return {Step::kRpcMetrics, Runs::kEverywhere, offer_rpc_metrics}; }

}  // namespace kelbrant::node
