#include "exec/write/merge.h"

#include <utility>

#include "exec/write/facts.h"
#include "graph/acl.h"
#include "graph/apply/edges/incidence.h"
#include "graph/attributes.h"
#include "graph/records.h"
#include "wire/codec.h"

namespace kelbrant::exec {

Result<std::optional<std::set<Uuid16>>> movable_edges(const graph::ShardView& at,
                                                      const Uuid16& node) {
  constexpr uint64_t kMostEnds = 1000;
  constexpr size_t kMostBytes = 4 << 20;
  if (TRY(graph::count_incident_edges(at, node)) > kMostEnds) return std::nullopt;
  std::set<Uuid16> edges;
  TRY(graph::scan_incident_edges(at, node, [&](storage::Role, const Uuid16& edge) -> Result<> {
    edges.insert(edge);
    return {};
  }));
  size_t bytes = 0;
  for (const Uuid16& uuid : edges) {
    const auto edge = TRY(graph::get_edge(at, uuid));
    if (!edge) continue;
    bytes += wire::encoded_size(*edge);
    const auto tag = graph::AclTag::from_bytes(edge->acl_tag);
    const bool is_of_pack = tag && tag->kind == graph::AclTag::Kind::kPackScope;
    if (is_of_pack || bytes > kMostBytes) return std::nullopt;
  }
  return edges;
}

Result<> merge_entities(GraphChanges& changes, const Uuid16& winner, const std::set<Uuid16>& losers,
                        const std::set<Uuid16>& edges, std::string reason) {
  Facts facts(changes);
  const auto merged = [&](const Bytes& node) {
    const Uuid16 uuid = Uuid16::load(node.data());
    return losers.contains(uuid) ? winner : uuid;
  };
  for (const Uuid16& uuid : edges) {
    const auto fact = TRY(changes.edge(uuid));
    // A conflict names its facts by their uuids.
    if (!fact || fact->fact.empty() || fact->attributes.contains(graph::kConflictRef) ||
        is_of_earlier_period(*fact)) {
      continue;
    }
    TRY(facts.unite(uuid, merged(fact->src), merged(fact->dst), fact->fact));
  }
  TRY(facts.settle());

  pb::MergeEntities merge{.group_id = changes.group_id(),
                          .winner_uuid = winner.to_bytes(),
                          .reason = std::move(reason)};
  for (const Uuid16& loser : losers) merge.loser_uuids.push_back(loser.to_bytes());
  changes.merge(std::move(merge));
  return {};
}

}  // namespace kelbrant::exec
