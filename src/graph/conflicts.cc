#include "graph/conflicts.h"

#include "graph/attributes.h"
#include "graph/read_mode.h"
#include "graph/records.h"
#include "storage/uuid.h"

namespace kelbrant::graph {

Result<std::vector<std::string>> disputed_facts(const ShardView& at, const AclScope& scope,
                                                const pb::NodeRecord& conflict, int64_t now_us) {
  std::vector<std::string> holding;
  const pb::PValue* const disputed = conflict.attributes.get(kDisputedFacts);
  const pb::PList* const facts = disputed ? disputed->kind.list_value() : nullptr;
  if (!facts) return holding;
  for (const pb::PValue& fact : facts->items) {
    const std::string* const text = fact.kind.string_value();
    const auto uuid = text ? storage::parse_uuid(*text) : std::nullopt;
    if (!uuid) continue;
    const auto edge = TRY(get_edge(at, *uuid));
    if (edge && scope.admits(*edge) && !has_ended(*edge, now_us)) holding.push_back(*text);
  }
  if (holding.size() < 2) holding.clear();
  return holding;
}

}  // namespace kelbrant::graph
