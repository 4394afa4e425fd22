// What the calls to language models have cost.

#include <chrono>
#include <memory>
#include <utility>

#include "service/cluster_peers.h"
#include "service/configuration/llm_usage.h"
#include "service/methods.h"

namespace kelbrant::service {

void llm_usage_methods(const Collaborators& node, edge::Routes& routes) {
  constexpr auto kMethod = pb::LlmConfigService::kGetLlmUsage;
  const auto peers = ClusterPeers::of(node);
  const auto delegations = node.delegations;

  routes.add(kMethod, [=](edge::Call& call, const pb::GetLlmUsageRequest& request) {
    pb::GetLlmUsageResponse own = usage_response(inference::LlmUsageRegistry::global());
    if (request.local_only || !peers) return edge::Result<pb::GetLlmUsageResponse>(std::move(own));

    std::vector<pb::NodeLlmUsage> reports;
    std::vector<uint64_t> unreachable;
    reports.push_back({.node_id = peers->self(), .rows = std::move(own.rows)});
    const wire::CallOptions options{.timeout = std::chrono::seconds(3), .stop = call.stop_token()};
    for (auto& [peer, reply] : peers->ask_all(CallerCredentials(call, delegations), kMethod,
                                              {.local_only = true}, options)) {
      if (reply) {
        reports.push_back({.node_id = peer, .rows = std::move(reply->rows)});
      } else {
        unreachable.push_back(peer);
      }
    }
    return edge::Result<pb::GetLlmUsageResponse>(
        merge_cluster_usage(std::move(reports), std::move(unreachable)));
  });
}

}  // namespace kelbrant::service
