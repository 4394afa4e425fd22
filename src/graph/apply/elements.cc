#include "graph/apply/elements.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "graph/apply/authorize.h"
#include "graph/apply/checks.h"
#include "graph/apply/coherence_counters.h"
#include "graph/apply/derived_rows.h"
#include "graph/apply/edges/incidence.h"
#include "graph/apply/edges/mirrors.h"
#include "graph/apply/new_names.h"
#include "graph/apply/packs/records.h"
#include "graph/text/range_index.h"
#include "storage/scan.h"

namespace kelbrant::graph {
namespace {

using storage::ElementKind;
using storage::Role;
using storage::RoleSet;

template <typename Record>
std::optional<ByteView> tag_of(const std::optional<Record>& stored) {
  return stored ? std::optional<ByteView>(stored->acl_tag) : std::nullopt;
}

// The shard that stores the copy for the edge's target, if it is another than this.
std::optional<uint32_t> mirror_shard(const ApplyContext& ctx, const pb::EdgeRecord& edge) {
  return edge.dst_shard == ctx.shard ? std::nullopt : edge.dst_shard;
}

// A target that lives on another shard may have a record here, too.
Result<RoleSet> roles_of(const ApplyContext& ctx, const pb::EdgeRecord& edge, const Uuid16& target,
                         EdgeSide side) {
  if (side == EdgeSide::kLandedMirror) return RoleSet::kTarget;
  if (!mirror_shard(ctx, edge)) return RoleSet::kBoth;
  const bool is_here = TRY(ctx.find(Cf::kGNode, keys::node_key(ctx.shard, target))).has_value();
  return is_here ? RoleSet::kBoth : RoleSet::kSource;
}

// "src" or "dst"; nothing if this shard has each endpoint that it must have.
Result<std::optional<std::string_view>> missing_endpoint(ApplyContext& ctx,
                                                         const EdgeSides& sides) {
  for (const Role role : storage::kRoles) {
    if (holds(sides.roles, role) && !TRY(authorize_node(ctx, sides.ends.endpoint(role)))) {
      return role == Role::kSource ? "src" : "dst";
    }
  }
  return std::nullopt;
}

// Brings the copy on another shard in step, or removes it from a shard that no longer needs one.
Result<> queue_mirrors(ApplyContext& ctx, const Uuid16& uuid, const pb::EdgeRecord& before,
                       const pb::EdgeRecord& after) {
  const std::optional<uint32_t> old_shard = mirror_shard(ctx, before);
  const std::optional<uint32_t> new_shard = mirror_shard(ctx, after);
  if (old_shard && old_shard != new_shard) {
    TRY(mirror_out(ctx, edge_deletion_mirror(*old_shard, uuid)));
  }
  if (!new_shard) return {};
  return mirror_out(ctx, inverse_edge_mirror(*new_shard, after, etype_name(ctx, after.etype)));
}

}  // namespace

Result<> put_node(ApplyContext& ctx, const pb::NodeRecord& node) {
  const Uuid16 uuid = TRY(checked_uuid(node.uuid));
  const AclTag tag = TRY(checked_acl_tag(node.acl_tag));
  const Bytes encoded = TRY(encode_checked_node(node));
  const std::optional<pb::NodeRecord> stored = TRY(stored_node(ctx, uuid));
  const pb::NodeRecord absent;
  const pb::NodeRecord& before = stored ? *stored : absent;
  TRY(authorize(ctx, tag));
  if (stored) TRY(authorize(ctx, TRY(stored_acl_tag(before.acl_tag))));
  TRY(authorize_edge(ctx, uuid));

  TRY(apply_range_diff(ctx, index_entries_for_node(ctx.shard, before),
                       index_entries_for_node(ctx.shard, node)));
  TRY(maintain_lists(ctx, uuid, before, node));
  TRY(maintain_element_postings(ctx, uuid, &before, &node));
  TRY(ctx.txn.put(ctx.store[Cf::kGNode], keys::node_key(ctx.shard, uuid), encoded));
  TRY(maintain_pack_record_index(ctx, ElementKind::kNode, uuid, tag_of(stored), node.acl_tag));
  if (stored) return {};
  TRY(update_pack_scope_counts(ctx, tag, +1, 0));
  return coherence_on_node_create(ctx, node);
}

Result<> put_edge(ApplyContext& ctx, const pb::EdgeRecord& edge, EdgeSide side) {
  if (side == EdgeSide::kLandedMirror && mirror_shard(ctx, edge)) {
    // The copy does not store its target's shard; only the owner's record does.
    pb::EdgeRecord copy = edge;
    copy.dst_shard.reset();
    copy.routing_epoch.reset();
    return put_edge(ctx, copy, side);
  }

  const Uuid16 uuid = TRY(checked_uuid(edge.edge_uuid));
  const storage::EdgeEnds ends{TRY(checked_uuid(edge.src)), TRY(checked_schema_id(edge.etype)),
                               TRY(checked_uuid(edge.dst))};
  const EdgeSides sides{TRY(roles_of(ctx, edge, ends.dst, side)), ends};
  const AclTag tag = TRY(checked_acl_tag(edge.acl_tag));
  const Bytes encoded = TRY(encode_checked_edge(edge));
  const std::optional<pb::EdgeRecord> stored = TRY(stored_edge(ctx, uuid));
  const pb::EdgeRecord absent;
  const pb::EdgeRecord& before = stored ? *stored : absent;

  TRY(authorize(ctx, tag));
  if (stored) TRY(authorize(ctx, TRY(stored_acl_tag(before.acl_tag))));
  TRY(authorize_node(ctx, uuid));
  if (const auto missing = TRY(missing_endpoint(ctx, sides))) {
    report_dangling_edge(ctx, *missing, uuid, sides.ends);
    return {};
  }
  if (stored) {
    const EdgeSides old_sides = TRY(stored_edge_sides(ctx, before));
    if (old_sides != sides) {
      TRY(delete_edge_sides(ctx, uuid, old_sides));
      TRY(put_edge_sides(ctx, uuid, sides));
    }
  } else {
    TRY(check_missing_edge(ctx, uuid, &sides));
    TRY(coherence_on_edge_create(ctx, edge, TRY(put_edge_sides(ctx, uuid, sides))));
  }

  TRY(apply_range_diff(ctx, index_entries_for_edge(ctx.shard, before),
                       index_entries_for_edge(ctx.shard, edge)));
  TRY(maintain_lists(ctx, uuid, before, edge));
  TRY(maintain_element_postings(ctx, uuid, &before, &edge));
  TRY(ctx.txn.put(ctx.store[Cf::kGEdge], keys::edge_key(ctx.shard, uuid), encoded));
  TRY(maintain_pack_record_index(ctx, ElementKind::kEdge, uuid, tag_of(stored), edge.acl_tag));
  if (!stored) TRY(update_pack_scope_counts(ctx, tag, 0, +1));
  TRY(maintain_ref_index(ctx, uuid, before.episodes, edge.episodes));
  return queue_mirrors(ctx, uuid, before, edge);
}

Result<> repoint_unique_entity_rows(ApplyContext& ctx, std::string_view group_id,
                                    const std::set<Uuid16>& losers, const Uuid16& winner) {
  rivize::ColumnFamily& ranges = ctx.store[Cf::kXRange];
  return storage::scan_prefix(ctx.txn, ranges, keys::unique_entity_prefix(ctx.shard, group_id),
                              [&](ByteView key, ByteView value) -> Result<> {
                                const auto holder = Uuid16::from_bytes(value);
                                if (!holder || !losers.contains(*holder)) return {};
                                return ctx.txn.put(ranges, key, winner.view());
                              });
}

}  // namespace kelbrant::graph
