#include "graph/apply/edges/incidence.h"

#include <algorithm>
#include <utility>

#include "base/hash/hash.h"
#include "graph/adjacency.h"
#include "graph/apply/checks.h"

namespace kelbrant::graph {
namespace {

using keys::IncidenceSummary;
using storage::kRoles;
using storage::Role;
using storage::RoleSet;

uint64_t hash_of(Role role, const Uuid16& edge) { return xxh3(Key::of(role, edge)); }

// Empty for a node without edges.
Result<IncidenceSummary> read_summary(ApplyContext& ctx, const Uuid16& node) {
  const auto row = TRY(ctx.find(Cf::kGEdgeIncidence, keys::incidence_key(ctx.shard, node)));
  if (!row) return IncidenceSummary();
  const auto summary = keys::parse_incidence_value(*row);
  if (!summary || summary->count == 0) return fail(malformed("incidence summary"));
  return *summary;
}

Result<> write_summary(ApplyContext& ctx, const Uuid16& node, const IncidenceSummary& summary) {
  rivize::ColumnFamily& summaries = ctx.store[Cf::kGEdgeIncidence];
  const Key key = keys::incidence_key(ctx.shard, node);
  if (summary.count > 0) return ctx.txn.put(summaries, key, keys::incidence_value(summary));
  if (summary == IncidenceSummary()) return ctx.txn.remove(summaries, key);
  return fail(malformed("a node without edges has a summary of them"));
}

}  // namespace

Result<> put_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides) {
  for (const Role role : kRoles) {
    if (!holds(sides.roles, role)) continue;
    const Uuid16& node = sides.ends.endpoint(role);
    const IncidenceSummary before = TRY(read_summary(ctx, node));
    TRY(write_summary(ctx, node, {before.count + 1, before.hashes + hash_of(role, edge)}));
    TRY(ctx.txn.put(ctx.store[adjacency_family(role)],
                    keys::adjacency_key(ctx.shard, role, sides.ends, edge), {}));
  }
  return {};
}

Result<> delete_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides) {
  for (const Role role : kRoles) {
    if (!holds(sides.roles, role)) continue;
    const Uuid16& node = sides.ends.endpoint(role);
    const IncidenceSummary before = TRY(read_summary(ctx, node));
    if (before.count == 0) return fail(malformed("a node with edges has no summary of them"));
    TRY(write_summary(ctx, node, {before.count - 1, before.hashes - hash_of(role, edge)}));
    TRY(ctx.txn.remove(ctx.store[adjacency_family(role)],
                       keys::adjacency_key(ctx.shard, role, sides.ends, edge)));
  }
  return {};
}

Result<EdgeSides> stored_edge_sides(ApplyContext& ctx, const pb::EdgeRecord& record) {
  const Uuid16 edge = TRY(stored_uuid(record.edge_uuid));
  const storage::EdgeEnds ends = TRY(stored_edge_ends(record));
  int held = 0;
  for (const Role role : kRoles) {
    const Key key = keys::adjacency_key(ctx.shard, role, ends, edge);
    const bool is_held = TRY(ctx.find(adjacency_family(role), key)).has_value();
    held |= is_held << std::to_underlying(role);
  }
  const auto roles = static_cast<RoleSet>(held);
  const bool target_is_remote = record.dst_shard.value_or(ctx.shard) != ctx.shard;
  if (target_is_remote ? roles != RoleSet::kSource : !holds(roles, Role::kTarget)) {
    return fail(malformed("edge's record and adjacency rows disagree"));
  }
  return EdgeSides{roles, ends};
}

Result<bool> has_incident_edges(ApplyContext& ctx, const Uuid16& node) {
  const Key key = keys::incidence_key(ctx.shard, node);
  return TRY(ctx.find(Cf::kGEdgeIncidence, key)).has_value();
}

Result<std::vector<Uuid16>> incident_edges(ApplyContext& ctx, const Uuid16& node) {
  std::vector<Uuid16> edges;
  IncidenceSummary listed;
  TRY(scan_edges(ctx, node, [&](Role role, const Uuid16& edge) {
    edges.push_back(edge);
    ++listed.count;
    listed.hashes += hash_of(role, edge);
  }));
  if (listed != TRY(read_summary(ctx, node))) {
    return fail(malformed("a node's adjacency rows disagree with the summary of them"));
  }
  // A self-loop has a row for each role.
  std::ranges::sort(edges);
  edges.erase(std::ranges::unique(edges).begin(), edges.end());
  return edges;
}

}  // namespace kelbrant::graph
