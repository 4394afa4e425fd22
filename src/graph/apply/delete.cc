#include "graph/apply/authorize.h"
#include "graph/apply/checks.h"
#include "graph/apply/derived_rows.h"
#include "graph/apply/edges/incidence.h"
#include "graph/apply/edges/mirrors.h"
#include "graph/apply/elements.h"
#include "graph/apply/packs/records.h"
#include "graph/apply/vectors.h"
#include "graph/text/range_index.h"

namespace kelbrant::graph {
namespace {

using storage::ElementKind;

Result<> forget_pack_record(ApplyContext& ctx, ElementKind kind, const Uuid16& element,
                            const AclTag& tag, ByteView acl_tag) {
  const bool is_node = kind == ElementKind::kNode;
  TRY(update_pack_scope_counts(ctx, tag, is_node ? -1 : 0, is_node ? 0 : -1));
  return maintain_pack_record_index(ctx, kind, element, acl_tag, std::nullopt);
}

}  // namespace

Result<> delete_edge(ApplyContext& ctx, const pb::DeleteEdge& effect) {
  TRY(delete_edge_by_uuid(ctx, TRY(checked_uuid(effect.edge_uuid))));
  return {};
}

Result<bool> delete_edge_by_uuid(ApplyContext& ctx, const Uuid16& edge, Remains remains) {
  TRY(authorize_node(ctx, edge));
  const auto stored = TRY(stored_edge(ctx, edge));
  if (!stored) {
    TRY(check_missing_edge(ctx, edge));
    return false;
  }

  const pb::EdgeRecord& record = *stored;
  const AclTag tag = TRY(stored_acl_tag(record.acl_tag));
  TRY(authorize(ctx, tag));
  const EdgeSides sides = TRY(stored_edge_sides(ctx, record));
  TRY(delete_edge_sides(ctx, edge, sides));
  if (remains == Remains::kHistory) TRY(put_deleted_history(ctx, record, sides));

  TRY(delete_range_entries(ctx, index_entries_for_edge(ctx.shard, record)));
  TRY(maintain_lists(ctx, edge, record, {}));
  TRY(maintain_element_postings(ctx, edge, &record, {}));
  TRY(delete_all_vectors(ctx, edge));
  TRY(maintain_ref_index(ctx, edge, record.episodes, {}));
  TRY(forget_pack_record(ctx, ElementKind::kEdge, edge, tag, record.acl_tag));
  TRY(ctx.txn.remove(ctx.store[Cf::kGEdge], keys::edge_key(ctx.shard, edge)));

  // If the target is on another shard, the copy there must be deleted, too.
  if (const uint32_t target = record.dst_shard.value_or(ctx.shard); target != ctx.shard) {
    TRY(mirror_out(ctx, edge_deletion_mirror(target, edge)));
  }
  return true;
}

Result<> delete_node(ApplyContext& ctx, const pb::DeleteNode& effect) {
  const Uuid16 node = TRY(checked_uuid(effect.uuid));
  TRY(authorize_edge(ctx, node));
  const auto stored = TRY(stored_node(ctx, node));
  if (!stored) return {};

  const pb::NodeRecord& record = *stored;
  const AclTag tag = TRY(stored_acl_tag(record.acl_tag));
  TRY(authorize(ctx, tag));
  if (effect.detach) {
    for (const Uuid16& edge : TRY(incident_edges(ctx, node))) {
      if (!TRY(delete_edge_by_uuid(ctx, edge))) {
        return fail(malformed("endpoint incidence has no edge record"));
      }
      TRY(check_writes(ctx));
    }
    // With each edge went the rows of the nodes that its record names.
    if (TRY(has_incident_edges(ctx, node))) {
      return fail(malformed("endpoint incidence role mismatch"));
    }
  }

  TRY(delete_range_entries(ctx, index_entries_for_node(ctx.shard, record)));
  TRY(maintain_lists(ctx, node, record, {}));
  TRY(maintain_element_postings(ctx, node, &record, {}));
  TRY(delete_all_vectors(ctx, node));
  TRY(forget_pack_record(ctx, ElementKind::kNode, node, tag, record.acl_tag));
  return ctx.txn.remove(ctx.store[Cf::kGNode], keys::node_key(ctx.shard, node));
}

}  // namespace kelbrant::graph
