#include "graph/apply/edges/incidence.h"

#include <limits>
#include <string_view>
#include <utility>

#include "base/hash/blake3.h"
#include "graph/apply/checks.h"

namespace kelbrant::graph {
namespace {

using namespace std::string_view_literals;
using keys::EdgeIncidence;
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
    return fail(GraphError::resource_limit("endpoint incidence count"));
  }
  ++summary.count;
  change_digests(summary, digest_of(role, edge), Change::kAdd);
  return {};
}

Result<EndpointSummary> decode_endpoint_summary(ByteView value) {
  const auto summary = keys::parse_endpoint_incidence_summary_value(value);
  if (!summary) return fail(GraphError::malformed("endpoint incidence summary value"));
  if (summary->count == 0) {
    return fail(GraphError::malformed("zero endpoint incidence summary must be absent"));
  }
  return *summary;
}

Result<keys::EndpointIncidence> parse_endpoint_row(ByteView key, ByteView value) {
  if (!value.empty()) return fail(GraphError::malformed("endpoint incidence value is not empty"));
  const auto row = keys::parse_endpoint_incidence_key(key);
  if (!row) return fail(GraphError::malformed("endpoint incidence key"));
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
  const EndpointSummary before = TRY(read_endpoint_summary(ctx, node));
  EndpointSummary after = before;
  if (change == Change::kAdd) {
    TRY(add_to_endpoint_summary(after, role, edge));
  } else {
    if (before.count == 0) {
      return fail(GraphError::malformed("endpoint incidence summary is missing"));
    }
    --after.count;
    change_digests(after, digest_of(role, edge), Change::kRemove);
  }

  rivize::ColumnFamily& incidence = ctx.store[Cf::kGEdgeIncidence];
  const Key key = keys::endpoint_incidence_summary_key(ctx.shard, node);
  if (after.count > 0) {
    TRY(ctx.txn.put(incidence, key, keys::endpoint_incidence_summary_value(after)));
  } else if (after == EndpointSummary()) {
    TRY(ctx.txn.remove(incidence, key));
  } else {
    return fail(GraphError::malformed("endpoint incidence summary accumulator mismatch"));
  }
  ctx.verified.carry_forward(node, before, after);
  return {};
}

// The keys of the rows that an edge has for one of its sides, beside its adjacency row.
struct SideKeys {
  SideKeys(uint32_t shard, const Uuid16& edge, Role role, const EdgeEnds& ends)
      : endpoint(keys::endpoint_incidence_key(shard, ends.endpoint(role), role, edge)),
        derived(keys::derived_incidence_key(shard, edge, role, ends)),
        witness(keys::edge_endpoint_incidence_key(shard, edge, role, ends.endpoint(role))) {}

  Key endpoint;
  Key derived;
  Key witness;
};

Result<EdgeIncidence> manifest_of(ApplyContext& ctx, const Uuid16& edge) {
  const auto row = TRY(find_budgeted(ctx.txn, ctx.store[Cf::kGEdgeIncidence],
                                     keys::edge_incidence_key(ctx.shard, edge), ctx.budget));
  if (!row) {
    return fail(GraphError::upgrade_required(
        "edge incidence index is missing; deterministic backfill required"));
  }
  const auto manifest = keys::parse_edge_incidence_value(*row);
  if (!manifest) return fail(GraphError::malformed("edge incidence value"));
  return *manifest;
}

struct SideRowTexts {
  std::string_view not_empty;
  std::string_view bad_key;
  std::string_view unexpected;
  std::string_view missing;
};

constexpr SideRowTexts kDerivedTexts{
    .not_empty = "derived incidence value is not empty",
    .bad_key = "derived incidence key",
    .unexpected = "edge/derived incidence tuple mismatch",
    .missing = "edge is missing derived incidence inventory",
};
constexpr SideRowTexts kWitnessTexts{
    .not_empty = "edge endpoint witness value is not empty",
    .bad_key = "edge endpoint witness key",
    .unexpected = "unexpected edge endpoint witness row",
    .missing = "edge is missing endpoint reverse witness",
};

// Checks that the prefix has exactly the rows of the sides that the shard holds. `parse` decodes a
// key, and `expected` builds the one that a role must have.
template <typename Parse, typename Expected>
Result<> check_side_rows(ApplyContext& ctx, RoleSet roles, ByteView prefix, Parse parse,
                         Expected expected, const SideRowTexts& texts) {
  uint8_t seen = 0;
  TRY(scan_prefix_bounded(ctx.txn, ctx.store[Cf::kGEdgeIncidence], prefix, ctx.budget,
                          [&](ByteView key, ByteView value) -> Result<> {
                            if (!value.empty()) {
                              return fail(GraphError::malformed(texts.not_empty));
                            }
                            const auto row = parse(key);
                            if (!row) return fail(GraphError::malformed(texts.bad_key));
                            if (key != expected(row->role)) {
                              return fail(GraphError::malformed(texts.unexpected));
                            }
                            seen |= 1 << std::to_underlying(row->role);
                            return {};
                          }));
  if (seen != std::to_underlying(roles)) return fail(GraphError::malformed(texts.missing));
  return {};
}

}  // namespace

Result<> put_edge_incidence_rows(ApplyContext& ctx, const Uuid16& edge,
                                 const EdgeIncidence& incidence) {
  rivize::ColumnFamily& family = ctx.store[Cf::kGEdgeIncidence];
  TRY(ctx.txn.put(family, keys::edge_incidence_key(ctx.shard, edge),
                  keys::edge_incidence_value(incidence)));
  for (const Role role : kRoles) {
    if (!holds(incidence.roles, role)) continue;
    TRY(update_endpoint_summary(ctx, incidence.ends.endpoint(role), role, edge, Change::kAdd));
    const SideKeys side(ctx.shard, edge, role, incidence.ends);
    for (const Key* key : {&side.endpoint, &side.derived, &side.witness}) {
      TRY(ctx.txn.put(family, *key, {}));
    }
  }
  return {};
}

Result<> delete_edge_incidence_rows(ApplyContext& ctx, const Uuid16& edge,
                                    const EdgeIncidence& incidence) {
  rivize::ColumnFamily& family = ctx.store[Cf::kGEdgeIncidence];
  for (const Role role : kRoles) {
    if (!holds(incidence.roles, role)) continue;
    TRY(update_endpoint_summary(ctx, incidence.ends.endpoint(role), role, edge, Change::kRemove));
    const SideKeys side(ctx.shard, edge, role, incidence.ends);
    for (const Key* key : {&side.endpoint, &side.derived, &side.witness}) {
      TRY(ctx.txn.remove(family, *key));
    }
  }
  return ctx.txn.remove(family, keys::edge_incidence_key(ctx.shard, edge));
}

Result<> put_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeIncidence& sides) {
  const keys::AdjacencyKeys adjacency = keys::out_in_keys(ctx.shard, sides.ends, edge);
  if (holds(sides.roles, Role::kSource)) {
    TRY(ctx.txn.put(ctx.store[Cf::kGOut], adjacency.out, {}));
  }
  if (holds(sides.roles, Role::kTarget)) {
    TRY(ctx.txn.put(ctx.store[Cf::kGIn], adjacency.in, {}));
  }
  return put_edge_incidence_rows(ctx, edge, sides);
}

Result<> delete_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeIncidence& sides) {
  const keys::AdjacencyKeys adjacency = keys::out_in_keys(ctx.shard, sides.ends, edge);
  if (holds(sides.roles, Role::kSource)) {
    TRY(ctx.txn.remove(ctx.store[Cf::kGOut], adjacency.out));
  }
  if (holds(sides.roles, Role::kTarget)) {
    TRY(ctx.txn.remove(ctx.store[Cf::kGIn], adjacency.in));
  }
  return delete_edge_incidence_rows(ctx, edge, sides);
}

Result<RoleSet> validate_edge_manifest(ApplyContext& ctx, const pb::EdgeRecord& record) {
  const EdgeIncidence manifest = TRY(manifest_of(ctx, TRY(stored_uuid(record.edge_uuid))));
  if (manifest.ends != TRY(stored_edge_ends(record))) {
    return fail(GraphError::malformed("edge/incidence tuple mismatch"));
  }
  const bool target_is_remote = record.dst_shard.value_or(ctx.shard) != ctx.shard;
  if (target_is_remote != (manifest.roles == RoleSet::kSource)) {
    return fail(GraphError::malformed("edge/incidence local ownership mismatch"));
  }
  return manifest.roles;
}

Result<RoleSet> validate_edge_incidence_exact(ApplyContext& ctx, const pb::EdgeRecord& record) {
  const RoleSet roles = TRY(validate_edge_manifest(ctx, record));
  const Uuid16 edge = TRY(stored_uuid(record.edge_uuid));
  const EdgeEnds ends = TRY(stored_edge_ends(record));

  const auto history = TRY(edge_history_budgeted(ctx.txn, ctx.store, ctx.shard, edge, ctx.budget));
  if (!history) return fail(GraphError::malformed("active edge is missing lifecycle history"));
  if (*history != keys::EdgeHistory{storage::EdgeState::kActive, roles, ends}) {
    return fail(GraphError::malformed("active edge lifecycle history mismatch"));
  }

  rivize::ColumnFamily& incidence = ctx.store[Cf::kGEdgeIncidence];
  for (const Role role : kRoles) {
    if (!holds(roles, role)) continue;
    const Uuid16& node = ends.endpoint(role);
    TRY(require_empty_point(ctx.txn, incidence,
                            keys::endpoint_incidence_key(ctx.shard, node, role, edge),
                            "edge is missing endpoint incidence", ctx.budget));
    const auto summary = TRY(find_budgeted(
        ctx.txn, incidence, keys::endpoint_incidence_summary_key(ctx.shard, node), ctx.budget));
    if (!summary) return fail(GraphError::malformed("endpoint incidence summary is missing"));
    TRY(decode_endpoint_summary(*summary));
  }

  TRY(check_side_rows(
      ctx, roles, keys::derived_incidence_prefix(ctx.shard, edge),
      keys::parse_derived_incidence_key,
      [&](Role role) { return keys::derived_incidence_key(ctx.shard, edge, role, ends); },
      kDerivedTexts));
  TRY(check_side_rows(
      ctx, roles, keys::edge_endpoint_incidence_prefix(ctx.shard, edge),
      keys::parse_edge_endpoint_incidence_key,
      [&](Role role) {
        return keys::edge_endpoint_incidence_key(ctx.shard, edge, role, ends.endpoint(role));
      },
      kWitnessTexts));

  const keys::AdjacencyKeys adjacency = keys::out_in_keys(ctx.shard, ends, edge);
  if (holds(roles, Role::kSource)) {
    TRY(require_empty_point(ctx.txn, ctx.store[Cf::kGOut], adjacency.out,
                            "g_edge is missing its exact g_out row", ctx.budget));
  }
  if (holds(roles, Role::kTarget)) {
    TRY(require_empty_point(ctx.txn, ctx.store[Cf::kGIn], adjacency.in,
                            "g_edge is missing its exact g_in row", ctx.budget));
  }
  return roles;
}

Result<> validate_endpoint_incidence_summary(ApplyContext& ctx, const Uuid16& node) {
  // Once they are checked, the batch itself keeps the rows and the summary in step.
  if (!ctx.checked_summaries.insert(node).second) return {};

  rivize::ColumnFamily& incidence = ctx.store[Cf::kGEdgeIncidence];
  const Key prefix = keys::endpoint_incidence_prefix(ctx.shard, node);
  const Key summary_key = keys::endpoint_incidence_summary_key(ctx.shard, node);

  // A damaged summary is reported below, so that faults are always found in the same order.
  const auto stored_row = TRY(ctx.txn.find(incidence, summary_key));
  const auto stored = stored_row ? keys::parse_endpoint_incidence_summary_value(*stored_row)
                                 : std::optional(EndpointSummary());
  if (stored && ctx.verified.knows(node, *stored)) {
    constexpr uint64_t kEndpointRowSize = 38;
    if (!stored_row) return {};
    return ctx.budget.charge(stored->count + 1, stored->count * kEndpointRowSize +
                                                    summary_key.size() + stored_row->size());
  }

  EndpointSummary computed;
  TRY(scan_prefix_bounded(ctx.txn, incidence, prefix, ctx.budget,
                          [&](ByteView key, ByteView value) -> Result<> {
                            const keys::EndpointIncidence row = TRY(parse_endpoint_row(key, value));
                            return add_to_endpoint_summary(computed, row.role, row.edge);
                          }));

  const auto row = TRY(find_budgeted(ctx.txn, incidence, summary_key, ctx.budget));
  if (computed.count == 0) {
    if (row) return fail(GraphError::malformed("zero endpoint incidence summary must be absent"));
  } else {
    if (!row) return fail(GraphError::malformed("endpoint incidence summary is missing"));
    if (TRY(decode_endpoint_summary(*row)) != computed) {
      return fail(GraphError::malformed("endpoint incidence summary mismatch"));
    }
  }
  ctx.verified.remember(node, computed);
  return {};
}

Result<bool> has_incident_edges(ApplyContext& ctx, const Uuid16& node) {
  const Key summary = keys::endpoint_incidence_summary_key(ctx.shard, node);
  return TRY(ctx.txn.find(ctx.store[Cf::kGEdgeIncidence], summary)).has_value();
}

Result<> for_each_incident_edge(ApplyContext& ctx, const Uuid16& node,
                                FunctionRef<Result<>(const Uuid16& edge)> visit) {
  TRY(validate_endpoint_incidence_summary(ctx, node));
  return scan_prefix_bounded(ctx.txn, ctx.store[Cf::kGEdgeIncidence],
                             keys::endpoint_incidence_prefix(ctx.shard, node), ctx.budget,
                             [&](ByteView key, ByteView value) -> Result<> {
                               return visit(TRY(parse_endpoint_row(key, value)).edge);
                             });
}

}  // namespace kelbrant::graph
