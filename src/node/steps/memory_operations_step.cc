// What operators can see of the work on the memory. Its history goes to the log, if there is one.

#include "enrich/memory_ops.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_memory_operations(Node& node) {
  node.handles.add(
      std::make_shared<enrich::MemoryOpRegistry>(node.handles.find<enrich::MemoryOpSink>()));
  return {};
}

}  // namespace

StepFile memory_operations_step() {
  return {Step::kMemoryOperationLog, Runs::kEverywhere, offer_memory_operations};
}

}  // namespace kelbrant::node
