// What the calls to language models have cost.

#include <chrono>
#include <memory>
#include <utility>

#include "service/cluster_peers.h"
#include "service/configuration/llm_usage.h"
#include "service/methods.h"

namespace kelbrant::service {

void llm_usage_methods(const Collaborators& node, edge::Routes& routes) {
  static constexpr auto kMethod = pb::LlmConfigService::kGetLlmUsage;
  using Usage = pb::GetLlmUsageResponse;

  routes.add(
      kMethod,
      [peers = ClusterPeers::of(node)](edge::Call& call, const pb::GetLlmUsageRequest& request,
                                       const edge::Writer<Usage>& reply) -> edge::Result<> {
        Usage own = usage_response(inference::LlmUsageRegistry::global());
        if (request.local_only || !peers) return reply.send(own);

        std::vector<pb::NodeLlmUsage> reports;
        reports.push_back({.node_id = peers->self(), .rows = std::move(own.rows)});
        auto merge = [reply, reports = std::move(reports)](auto answers) mutable {
          std::vector<uint64_t> unreachable;
          for (auto& [peer, answer] : answers) {
            if (answer) {
              reports.push_back({.node_id = peer, .rows = std::move(answer->rows)});
            } else {
              unreachable.push_back(peer);
            }
          }
          reply.answer(merge_cluster_usage(std::move(reports), std::move(unreachable)));
        };
        return peers->ask_all(call, kMethod, {.local_only = true},
                              {.timeout = std::chrono::seconds(3), .stop = call.stop_token()},
                              std::move(merge));
      });
}

}  // namespace kelbrant::service
