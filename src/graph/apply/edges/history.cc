#include "graph/apply/edges/history.h"

#include "graph/apply/edges/incidence.h"

namespace kelbrant::graph {
namespace {

using keys::EdgeHistory;
using keys::EdgeIncidence;
using storage::EdgeState;
using storage::Role;

// For each role in the incidence: validates the node's summary, then passes the value of the edge's
// endpoint row to `check`.
template <typename Check>
Result<> check_endpoint_rows(ApplyContext& ctx, const Uuid16& edge, const EdgeIncidence& incidence,
                             Check check) {
  for (const Role role : storage::kRoles) {
    if (!holds(incidence.roles, role)) continue;
    const Uuid16& node = incidence.ends.endpoint(role);
    const bool is_second_of_loop = role == Role::kTarget && holds(incidence.roles, Role::kSource) &&
                                   node == incidence.ends.src;
    if (!is_second_of_loop) TRY(validate_endpoint_incidence_summary(ctx, node));
    TRY(check(
        TRY(find_budgeted(ctx.txn, ctx.store[Cf::kGEdgeIncidence],
                          keys::endpoint_incidence_key(ctx.shard, node, role, edge), ctx.budget))));
  }
  return {};
}

Result<> validate_history_endpoints(ApplyContext& ctx, const Uuid16& edge,
                                    const EdgeHistory& history) {
  const bool is_active = history.state == EdgeState::kActive;
  return check_endpoint_rows(
      ctx, edge, {history.roles, history.ends}, [&](std::optional<ByteView> row) -> Result<> {
        if (row && !row->empty()) {
          return fail(GraphError::malformed("endpoint incidence value is not empty"));
        }
        if (row && !is_active) {
          return fail(GraphError::malformed("tombstoned edge retains endpoint incidence"));
        }
        if (!row && is_active) {
          return fail(GraphError::malformed("active edge history is missing endpoint incidence"));
        }
        return {};
      });
}

Result<> reject_edge_rows(ApplyContext& ctx, const Uuid16& edge, std::string_view manifest_text,
                          std::string_view row_text) {
  rivize::ColumnFamily& incidence = ctx.store[Cf::kGEdgeIncidence];
  if (TRY(find_budgeted(ctx.txn, incidence, keys::edge_incidence_key(ctx.shard, edge),
                        ctx.budget))) {
    return fail(GraphError::malformed(manifest_text));
  }
  for (const Key& prefix : {keys::derived_incidence_prefix(ctx.shard, edge),
                            keys::edge_endpoint_incidence_prefix(ctx.shard, edge)}) {
    TRY(scan_prefix_bounded(
        ctx.txn, incidence, prefix, ctx.budget,
        [&](ByteView, ByteView) -> Result<> { return fail(GraphError::malformed(row_text)); }));
  }
  return {};
}

Result<> reject_edge_authority_without_record(ApplyContext& ctx, const Uuid16& edge,
                                              const EdgeIncidence* expected) {
  if (expected) {
    TRY(check_endpoint_rows(ctx, edge, *expected, [](std::optional<ByteView> row) -> Result<> {
      if (!row) return {};
      return fail(GraphError::malformed("endpoint incidence authority has no edge record"));
    }));
    // An edge is checked when it is authorized and when it is put. Absent rows cost no budget, but
    // a search for them by prefix takes long.
    if (!ctx.checked_new_edges.insert(edge).second) return {};
  }
  return reject_edge_rows(ctx, edge, "edge incidence manifest has no edge record",
                          "edge incidence authority has no edge record");
}

// `expected` is null for a deletion.
Result<> validate_missing_edge(ApplyContext& ctx, const Uuid16& edge,
                               const EdgeIncidence* expected) {
  const auto history = TRY(edge_history_budgeted(ctx.txn, ctx.store, ctx.shard, edge, ctx.budget));
  if (history && history->state == EdgeState::kActive) {
    TRY(validate_history_endpoints(ctx, edge, *history));
    return fail(GraphError::malformed("active edge history has no edge record"));
  }
  if (history) {
    TRY(validate_tombstoned_history_clean(ctx, edge, *history));
    if (!expected) return {};
  }
  return reject_edge_authority_without_record(ctx, edge, expected);
}

}  // namespace

Result<> put_edge_history(ApplyContext& ctx, const Uuid16& edge, const EdgeHistory& history) {
  return ctx.txn.put(ctx.store[Cf::kGEdgeIncidence], keys::edge_history_key(ctx.shard, edge),
                     keys::edge_history_value(history));
}

Result<> validate_missing_edge_for_put(ApplyContext& ctx, const Uuid16& edge,
                                       const EdgeIncidence& expected) {
  return validate_missing_edge(ctx, edge, &expected);
}

Result<> validate_missing_edge_for_delete(ApplyContext& ctx, const Uuid16& edge) {
  return validate_missing_edge(ctx, edge, nullptr);
}

Result<> validate_tombstoned_history_clean(ApplyContext& ctx, const Uuid16& edge,
                                           const EdgeHistory& history) {
  TRY(validate_history_endpoints(ctx, edge, history));
  return reject_edge_rows(ctx, edge, "tombstoned edge retains incidence manifest",
                          "tombstoned edge retains incidence authority");
}

}  // namespace kelbrant::graph
