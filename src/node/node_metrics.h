// The metrics of a node for Prometheus: current figures of its models, of the process, and of the
// shards and groups that it hosts.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "base/threads/shared_answer.h"
#include "cluster/coordinator.h"
#include "exec/engine.h"
#include "inference/role_registry.h"

namespace kelbrant::node {

// Any thread may ask for a page.
class NodeMetrics {
 public:
  // Only of the process and its calls to models: for the time before a node has any shards.
  NodeMetrics() : NodeMetrics(nullptr, std::make_shared<inference::SharedRoleRegistry>()) {}

  NodeMetrics(std::shared_ptr<const cluster::Coordinator> coordinator,
              std::shared_ptr<const inference::SharedRoleRegistry> roles);

  // In the text format of Prometheus, version 0.0.4.
  std::string page();

 private:
  using StateCounts = std::map<std::string, uint64_t>;  // of checkpoints, by the state's label
  StateCounts count_checkpoints(const exec::Engine& engine);

  const std::shared_ptr<const cluster::Coordinator> coordinator_;  // may be null
  const std::shared_ptr<const inference::SharedRoleRegistry> roles_;
  std::map<uint32_t, SharedAnswer<StateCounts>> checkpoints_;  // of each shard
};

}  // namespace kelbrant::node
