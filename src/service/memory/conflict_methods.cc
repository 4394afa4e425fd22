// The contradictions among a group's facts that nobody has resolved. Enrichment and dreams leave a
// node for each of them.

#include <memory>
#include <utility>

#include "service/group_call.h"
#include "service/methods.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {
namespace {

// Passes over what else scripts may have put into the list.
pb::ConflictInfo conflict_info(pb::NodeRecord node) {
  pb::ConflictInfo conflict{.conflict_uuid = std::move(node.uuid)};
  pb::PValue* disputed = node.attributes.get("disputed_facts");
  pb::PList* facts = disputed ? disputed->kind.list_value() : nullptr;
  if (!facts) return conflict;
  for (pb::PValue& fact : facts->items) {
    if (std::string* uuid = fact.kind.string_value()) {
      conflict.disputed_facts.push_back(std::move(*uuid));
    }
  }
  return conflict;
}

}  // namespace

void conflict_methods(const Collaborators& node, edge::Routes& routes) {
  routes.add(
      pb::MemoryService::kListConflicts,
      [coordinator = node.coordinator](
          const edge::Call& call,
          const pb::ListConflictsRequest& request) -> edge::Result<pb::ListConflictsResponse> {
        const auto engine = TRY(coordinator->route(request.group_id, Access::kRead));
        pb::ListConflictsResponse reply;
        for (pb::NodeRecord& marker : TRY(visible_nodes(call, *engine, "list-conflicts read",
                                                        request.group_id, "Conflict"))) {
          reply.conflicts.push_back(conflict_info(std::move(marker)));
        }
        return reply;
      });
}

}  // namespace kelbrant::service
