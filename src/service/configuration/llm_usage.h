// The usage figures of language models as clients get them: of one node, or of the whole cluster.

#pragma once

#include <string>
#include <vector>

#include "inference/model/usage.h"
#include "wire/pb/llm_config.h"

namespace kelbrant::service {

// In the order of the registry.
pb::GetLlmUsageResponse usage_response(const inference::LlmUsageRegistry& registry);

// Sums up what the nodes have reported, row by row. Unreachable nodes are only listed.
pb::GetLlmUsageResponse merge_cluster_usage(std::vector<pb::NodeLlmUsage> reports,
                                            std::vector<uint64_t> unreachable_nodes);

// The same counters for Prometheus, of this node alone.
std::string prometheus_text(const inference::LlmUsageRegistry& registry);

}  // namespace kelbrant::service
