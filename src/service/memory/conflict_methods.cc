// The contradictions among a group's facts that nobody has resolved. Enrichment and dreams leave a
// node for each of them.

#include <memory>
#include <string_view>
#include <utility>

#include "base/clock.h"
#include "graph/builtins/names.h"
#include "graph/conflicts.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {

void conflict_methods(const Collaborators& node, edge::Routes& routes) {
  routes.add(
      pb::MemoryService::kListConflicts,
      [coordinator = node.coordinator](edge::Call& call, const pb::ListConflictsRequest& request)
          -> edge::Result<pb::ListConflictsResponse> {
        const auto engine = TRY(coordinator->route(request.group_id, Access::kRead));
        constexpr std::string_view kDoing = "list-conflicts read";
        const graph::AclScope scope = read_scope(call);
        const int64_t now_us = Clock::system().now_us();
        pb::ListConflictsResponse reply;
        auto markers =
            TRY(visible_nodes(call, *engine, kDoing, request.group_id, graph::labels::kConflict));
        rivize::Txn txn = TRY(begin_read(*engine));
        for (pb::NodeRecord& marker : markers) {
          auto facts = TRY(
              in_context(kDoing, graph::disputed_facts(engine->at(txn), scope, marker, now_us)));
          if (!facts.empty()) reply.conflicts.push_back({std::move(marker.uuid), std::move(facts)});
        }
        return reply;
      });
}

}  // namespace kelbrant::service
