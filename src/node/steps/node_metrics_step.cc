#include "node/bring_up.h"
#include "node/console_server.h"
#include "node/node_metrics.h"

namespace kelbrant::node {
namespace {

StartResult<> serve(Node& node) {
  const auto console = node.handles.find<ConsoleServer>();
  if (!console) return {};
  const auto metrics = std::make_shared<NodeMetrics>(node.handles.require<cluster::Coordinator>());
  console->serve_metrics([metrics] { return metrics->page(); });
  return {};
}

}  // namespace

StepFile node_metrics_step() { return {Step::kNodeMetrics, Runs::kEverywhere, serve}; }

}  // namespace kelbrant::node
