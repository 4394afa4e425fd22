// The history of each operation on this node's memory, such as the enrichment of an episode: every
// transition that the registry of operations reports. It is always on.

#pragma once

#include <memory>

#include "enrich/memory_ops.h"
#include "logs/log_writer.h"
#include "storage/logs/mem_op_store.h"

namespace kelbrant::logs {

class MemoryOpLog final : public enrich::MemoryOpSink {
 public:
  explicit MemoryOpLog(std::shared_ptr<storage::MemOpStore> store);

  void record(enrich::MemoryOpTransition transition) override;

 private:
  const std::shared_ptr<storage::MemOpStore> store_;
  LogWriter<storage::MemOpEntry> writer_;
};

}  // namespace kelbrant::logs
