#include "graph/apply/edges/incidence.h"

#include <algorithm>
#include <limits>
#include <string_view>
#include <utility>

#include "base/hash/blake3.h"
#include "graph/apply/checks.h"
#include "storage/scan.h"

namespace kelbrant::graph {
namespace {

using namespace std::string_view_literals;
using keys::EndpointSummary;
using storage::EdgeEnds;
using storage::kRoles;
using storage::Role;
using storage::RoleSet;

enum class Change : bool { kAdd, kRemove };

// The hash of an endpoint row that goes into the summary.
Blake3Digest digest_of(Role role, const Uuid16& edge) {
  return blake3(Key::of("kelbrant:endpoint-incidence:v1\0"sv, role, edge));
}

// The sum is that of 256-bit big-endian numbers, modulo 2^256.
void change_digests(EndpointSummary& summary, const Blake3Digest& digest, Change change) {
  int carry = 0;
  for (size_t i = digest.size(); i-- > 0; carry >>= 8) {
    summary.xor_digest[i] ^= digest[i];
    carry += summary.sum_digest[i] + (change == Change::kAdd ? digest[i] : -digest[i]);
    summary.sum_digest[i] = static_cast<uint8_t>(carry);
  }
}

Result<> add_to_endpoint_summary(EndpointSummary& summary, Role role, const Uuid16& edge) {
  if (summary.count == std::numeric_limits<uint64_t>::max()) {
    return fail(resource_limit("endpoint incidence count"));
  }
  ++summary.count;
  change_digests(summary, digest_of(role, edge), Change::kAdd);
  return {};
}

Result<EndpointSummary> decode_endpoint_summary(ByteView value) {
  const auto summary = keys::parse_endpoint_incidence_summary_value(value);
  if (!summary) return fail(malformed("endpoint incidence summary value"));
  if (summary->count == 0) {
    return fail(malformed("zero endpoint incidence summary must be absent"));
  }
  return *summary;
}

Result<keys::EndpointIncidence> parse_endpoint_row(ByteView key, ByteView value) {
  if (!value.empty()) return fail(malformed("endpoint incidence value is not empty"));
  const auto row = keys::parse_endpoint_incidence_key(key);
  if (!row) return fail(malformed("endpoint incidence key"));
  return *row;
}

// Empty for a node without edges.
Result<EndpointSummary> read_endpoint_summary(ApplyContext& ctx, const Uuid16& node) {
  const auto row = TRY(ctx.txn.find(ctx.store[Cf::kGEdgeIncidence],
                                    keys::endpoint_incidence_summary_key(ctx.shard, node)));
  if (!row) return EndpointSummary();
  return decode_endpoint_summary(*row);
}

Result<> update_endpoint_summary(ApplyContext& ctx, const Uuid16& node, Role role,
                                 const Uuid16& edge, Change change) {
  EndpointSummary summary = TRY(read_endpoint_summary(ctx, node));
  if (change == Change::kAdd) {
    TRY(add_to_endpoint_summary(summary, role, edge));
  } else {
    if (summary.count == 0) {
      return fail(malformed("endpoint incidence summary is missing"));
    }
    --summary.count;
    change_digests(summary, digest_of(role, edge), Change::kRemove);
  }

  rivize::ColumnFamily& incidence = ctx.store[Cf::kGEdgeIncidence];
  const Key key = keys::endpoint_incidence_summary_key(ctx.shard, node);
  if (summary.count > 0) {
    return ctx.txn.put(incidence, key, keys::endpoint_incidence_summary_value(summary));
  }
  if (summary == EndpointSummary()) return ctx.txn.remove(incidence, key);
  return fail(malformed("endpoint incidence summary accumulator mismatch"));
}

// Whether the row, which has no value, is there.
Result<bool> has_marker(ApplyContext& ctx, Cf family, const Key& key) {
  const auto row = TRY(ctx.txn.find(ctx.store[family], key));
  if (row && !row->empty()) return fail(malformed("derived index value is not empty"));
  return row.has_value();
}

// The keys of the rows that an edge has for one of its sides.
struct SideKeys {
  SideKeys(uint32_t shard, const Uuid16& edge, Role role, const EdgeEnds& ends)
      : adjacency_family(role == Role::kSource ? Cf::kGOut : Cf::kGIn),
        adjacency(role == Role::kSource ? keys::out_in_keys(shard, ends, edge).out
                                        : keys::out_in_keys(shard, ends, edge).in),
        endpoint(keys::endpoint_incidence_key(shard, ends.endpoint(role), role, edge)) {}

  Cf adjacency_family;
  Key adjacency;
  Key endpoint;
};

}  // namespace

Result<> put_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides) {
  for (const Role role : kRoles) {
    if (!holds(sides.roles, role)) continue;
    TRY(update_endpoint_summary(ctx, sides.ends.endpoint(role), role, edge, Change::kAdd));
    const SideKeys side(ctx.shard, edge, role, sides.ends);
    TRY(ctx.txn.put(ctx.store[side.adjacency_family], side.adjacency, {}));
    TRY(ctx.txn.put(ctx.store[Cf::kGEdgeIncidence], side.endpoint, {}));
  }
  return {};
}

Result<> delete_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides) {
  for (const Role role : kRoles) {
    if (!holds(sides.roles, role)) continue;
    TRY(update_endpoint_summary(ctx, sides.ends.endpoint(role), role, edge, Change::kRemove));
    const SideKeys side(ctx.shard, edge, role, sides.ends);
    TRY(ctx.txn.remove(ctx.store[side.adjacency_family], side.adjacency));
    TRY(ctx.txn.remove(ctx.store[Cf::kGEdgeIncidence], side.endpoint));
  }
  return {};
}

Result<EdgeSides> stored_edge_sides(ApplyContext& ctx, const pb::EdgeRecord& record) {
  const Uuid16 edge = TRY(stored_uuid(record.edge_uuid));
  const EdgeEnds ends = TRY(stored_edge_ends(record));
  int held = 0;
  for (const Role role : kRoles) {
    const SideKeys side(ctx.shard, edge, role, ends);
    const bool is_held = TRY(has_marker(ctx, Cf::kGEdgeIncidence, side.endpoint));
    if (is_held != TRY(has_marker(ctx, side.adjacency_family, side.adjacency))) {
      return fail(malformed("edge's adjacency and endpoint rows disagree"));
    }
    if (is_held) held |= 1 << std::to_underlying(role);
  }
  const auto roles = static_cast<RoleSet>(held);
  const bool target_is_remote = record.dst_shard.value_or(ctx.shard) != ctx.shard;
  if (target_is_remote ? roles != RoleSet::kSource : !holds(roles, Role::kTarget)) {
    return fail(malformed("edge/incidence local ownership mismatch"));
  }
  return EdgeSides{roles, ends};
}

Result<bool> has_incident_edges(ApplyContext& ctx, const Uuid16& node) {
  const Key summary = keys::endpoint_incidence_summary_key(ctx.shard, node);
  return TRY(ctx.txn.find(ctx.store[Cf::kGEdgeIncidence], summary)).has_value();
}

Result<std::vector<Uuid16>> incident_edges(ApplyContext& ctx, const Uuid16& node) {
  const EndpointSummary stored = TRY(read_endpoint_summary(ctx, node));
  std::vector<Uuid16> edges;
  EndpointSummary computed;
  TRY(storage::scan_prefix(
      ctx.txn, ctx.store[Cf::kGEdgeIncidence], keys::endpoint_incidence_prefix(ctx.shard, node),
      [&](ByteView key, ByteView value) -> Result<> {
        const keys::EndpointIncidence row = TRY(parse_endpoint_row(key, value));
        edges.push_back(row.edge);
        return add_to_endpoint_summary(computed, row.role, row.edge);
      }));
  if (computed != stored) {
    return fail(malformed(stored.count == 0 ? "endpoint incidence summary is missing"
                                            : "endpoint incidence summary mismatch"));
  }
  // A self-loop has a row for each role.
  std::ranges::sort(edges);
  edges.erase(std::ranges::unique(edges).begin(), edges.end());
  return edges;
}

}  // namespace kelbrant::graph
