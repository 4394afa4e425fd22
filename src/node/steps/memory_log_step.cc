// The history of the work on the memory. It sorts before memory_operations_step.cc, which tells it.

#include "base/log.h"
#include "logs/memory_op_log.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_memory_log(Node& node) {
  const auto store = storage::MemOpStore::open(node.config.data_dir + "/mem-ops");
  if (!store) {
    log_line("kelbrant: mem-ops store unavailable ({}); memory-op trace disabled",
             store.error().message());
    return {};
  }
  node.handles.add(*store).add<enrich::MemoryOpSink>(std::make_shared<logs::MemoryOpLog>(*store));
  return {};
}

}  // namespace

StepFile memory_log_step() {
  return {Step::kMemoryOperationLog, Runs::kInClusters, offer_memory_log};
}

}  // namespace kelbrant::node
