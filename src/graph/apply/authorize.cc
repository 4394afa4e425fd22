#include "graph/apply/authorize.h"

#include <algorithm>
#include <string_view>
#include <unordered_set>

#include "graph/apply/checks.h"
#include "graph/apply/edges/history.h"
#include "graph/apply/edges/incidence.h"

namespace kelbrant::graph {
namespace {

using Op = pb::Effect::Op;
using keys::EdgeHistory;
using keys::EdgeIncidence;
using storage::EdgeEnds;
using storage::EdgeState;
using storage::kRoles;
using storage::Role;
using storage::RoleSet;

// Where an effect stands: in the batch itself, or in a mirror that has arrived or is to be sent.
enum class Place : uint8_t { kDirect, kLanded, kOutbound };

Result<bool> is_pack(ByteView stored_tag) {
  return TRY(stored_acl_tag(stored_tag)).kind == AclTag::Kind::kPackScope;
}

Result<bool> node_is_pack(ApplyContext& ctx, const Uuid16& uuid) {
  const auto node = TRY(node_record_budgeted(ctx.txn, ctx.store, ctx.shard, uuid, ctx.budget));
  return node && TRY(is_pack(node->acl_tag));
}

Result<bool> edge_is_pack(ApplyContext& ctx, const Uuid16& uuid) {
  const auto edge = TRY(edge_record_budgeted(ctx.txn, ctx.store, ctx.shard, uuid, ctx.budget));
  return edge && TRY(is_pack(edge->acl_tag));
}

// Reads both records even if the first decides, so that every element costs the budget the same.
Result<bool> uuid_is_pack(ApplyContext& ctx, const Uuid16& uuid) {
  const bool node = TRY(node_is_pack(ctx, uuid));
  return TRY(edge_is_pack(ctx, uuid)) || node;
}

// Whether a validated edge, or a node with the same uuid, belongs to a pack.
Result<bool> edge_or_namesake_is_pack(ApplyContext& ctx, const pb::EdgeRecord& edge) {
  const bool tagged = TRY(is_pack(edge.acl_tag));
  return TRY(node_is_pack(ctx, TRY(stored_uuid(edge.edge_uuid)))) || tagged;
}

Result<bool> deleted_edge_touches_pack(ApplyContext& ctx, const Uuid16& uuid) {
  const bool node_pack = TRY(node_is_pack(ctx, uuid));
  const auto edge = TRY(edge_record_budgeted(ctx.txn, ctx.store, ctx.shard, uuid, ctx.budget));
  if (!edge) {
    TRY(validate_missing_edge_for_delete(ctx, uuid));
    return node_pack;
  }
  TRY(validate_edge_incidence_exact(ctx, *edge));
  return node_pack || TRY(is_pack(edge->acl_tag));
}

// Finds the node's edges by its incidence rows.
Result<bool> incident_edges_touch_pack(ApplyContext& ctx, const Uuid16& node) {
  bool touched = false;
  TRY(scan_prefix_bounded(
      ctx.txn, ctx.store[Cf::kGEdgeIncidence], keys::endpoint_incidence_prefix(ctx.shard, node),
      ctx.budget, [&](ByteView key, ByteView value) -> Result<> {
        if (!value.empty()) {
          return fail(GraphError::malformed("endpoint incidence value is not empty"));
        }
        const auto row = keys::parse_endpoint_incidence_key(key);
        if (!row) return fail(GraphError::malformed("endpoint incidence key"));
        const auto edge =
            TRY(edge_record_budgeted(ctx.txn, ctx.store, ctx.shard, row->edge, ctx.budget));
        if (!edge) return fail(GraphError::malformed("endpoint incidence has no edge record"));
        if (TRY(stored_edge_ends(*edge)).endpoint(row->role) != node) {
          return fail(GraphError::malformed("endpoint incidence role mismatch"));
        }
        TRY(validate_edge_incidence_exact(ctx, *edge));
        touched |= TRY(edge_or_namesake_is_pack(ctx, *edge));
        return {};
      }));
  return touched;
}

// Finds the node's edges by its adjacency rows for one role. Stale rows are ignored.
Result<bool> adjacent_edges_touch_pack(ApplyContext& ctx, const Uuid16& node, Role role) {
  bool touched = false;
  TRY(scan_prefix_bounded(
      ctx.txn, ctx.store[role == Role::kSource ? Cf::kGOut : Cf::kGIn],
      keys::out_prefix(ctx.shard, node), ctx.budget, [&](ByteView key, ByteView value) -> Result<> {
        if (!value.empty()) return fail(GraphError::malformed("adjacency value is not empty"));
        const auto row = keys::parse_out_key(key);
        if (!row) return fail(GraphError::malformed("adjacency key"));
        const auto edge =
            TRY(edge_record_budgeted(ctx.txn, ctx.store, ctx.shard, row->edge, ctx.budget));
        if (!edge) return {};
        const EdgeEnds ends = role == Role::kSource ? EdgeEnds{node, row->etype, row->other}
                                                    : EdgeEnds{row->other, row->etype, node};
        if (TRY(stored_edge_ends(*edge)) != ends) return {};
        TRY(validate_edge_incidence_exact(ctx, *edge));
        touched |= TRY(edge_or_namesake_is_pack(ctx, *edge));
        return {};
      }));
  return touched;
}

Result<bool> detached_node_touches_pack(ApplyContext& ctx, const Uuid16& node) {
  TRY(validate_endpoint_incidence_summary(ctx, node));
  bool touched = TRY(incident_edges_touch_pack(ctx, node));
  for (const Role role : kRoles) touched |= TRY(adjacent_edges_touch_pack(ctx, node, role));
  return touched;
}

// Every node of the group, or of the shard if there is no group.
template <typename Visit>
Result<> visit_nodes(ApplyContext& ctx, std::string_view group_id, Visit visit) {
  return scan_prefix_bounded(ctx.txn, ctx.store[Cf::kGNode], keys::node_prefix(ctx.shard),
                             ctx.budget, [&](ByteView key, ByteView value) -> Result<> {
                               const pb::NodeRecord node =
                                   TRY(decode_stored_node_at(key, value, ctx.shard));
                               if (!group_id.empty() && node.group_id != group_id) return {};
                               return visit(TRY(stored_uuid(node.uuid)), node);
                             });
}

// Every edge of the shard.
template <typename Visit>
Result<> visit_edges(ApplyContext& ctx, Visit visit) {
  return scan_prefix_bounded(ctx.txn, ctx.store[Cf::kGEdge], keys::shard_prefix(ctx.shard),
                             ctx.budget, [&](ByteView key, ByteView value) -> Result<> {
                               return visit(TRY(decode_stored_edge_at(key, value, ctx.shard)));
                             });
}

Result<bool> vector_scope_contains_pack(ApplyContext& ctx, std::string_view group_id) {
  bool touched = false;
  TRY(visit_nodes(ctx, group_id, [&](const Uuid16& uuid, const pb::NodeRecord& node) -> Result<> {
    touched |= TRY(is_pack(node.acl_tag));
    touched |= TRY(edge_is_pack(ctx, uuid));
    return {};
  }));
  TRY(visit_edges(ctx, [&](const pb::EdgeRecord& edge) -> Result<> {
    if (!group_id.empty() && edge.group_id != group_id) return {};
    touched |= TRY(edge_or_namesake_is_pack(ctx, edge));
    return {};
  }));
  return touched;
}

// What a wipe deletes: the elements of one group, or all. It keeps the nodes in memory, since every
// edge of the shard and its history are compared with them, which must not cost a read each.
class WipeScope {
 public:
  explicit WipeScope(std::string_view group_id) : group_id_(group_id) {}

  void add(const Uuid16& node) {
    if (!group_id_.empty()) nodes_.insert(node);
  }

  // Whether the wipe deletes one of the edge's endpoints on this shard.
  bool holds_endpoint(RoleSet roles, const EdgeEnds& ends) const {
    return group_id_.empty() || std::ranges::any_of(kRoles, [&](Role role) {
             return holds(roles, role) && nodes_.contains(ends.endpoint(role));
           });
  }

  bool has(const pb::EdgeRecord& edge) const {
    return group_id_.empty() || edge.group_id == group_id_;
  }

 private:
  const std::string_view group_id_;
  std::unordered_set<Uuid16> nodes_;
};

// Checks one row of edge history against the edge's record and incidence rows.
Result<> check_history(ApplyContext& ctx, const WipeScope& scope, ByteView key, ByteView value) {
  const auto parsed = keys::parse_edge_history_key(key);
  if (!parsed) return fail(GraphError::malformed("edge history key"));
  const auto history = keys::parse_edge_history_value(value);
  if (!history) return fail(GraphError::malformed("edge history value"));
  if (!scope.holds_endpoint(history->roles, history->ends)) return {};
  const Uuid16& uuid = parsed->edge;
  const auto edge = TRY(edge_record_budgeted(ctx.txn, ctx.store, ctx.shard, uuid, ctx.budget));
  if (history->state == EdgeState::kActive) {
    if (!edge) return validate_missing_edge_for_delete(ctx, uuid);
    TRY(validate_edge_incidence_exact(ctx, *edge));
    return {};
  }
  if (edge) return fail(GraphError::malformed("tombstoned edge history has an edge record"));
  return validate_tombstoned_history_clean(ctx, uuid, *history);
}

Result<bool> graph_wipe_scope_touches_pack(ApplyContext& ctx, std::string_view group_id) {
  bool touched = false;
  WipeScope scope(group_id);
  TRY(visit_nodes(ctx, group_id, [&](const Uuid16& uuid, const pb::NodeRecord& node) -> Result<> {
    scope.add(uuid);
    TRY(validate_endpoint_incidence_summary(ctx, uuid));
    touched |= TRY(is_pack(node.acl_tag));
    touched |= TRY(edge_is_pack(ctx, uuid));
    return {};
  }));
  TRY(visit_edges(ctx, [&](const pb::EdgeRecord& edge) -> Result<> {
    const RoleSet roles = TRY(validate_edge_manifest(ctx, edge));
    if (!scope.has(edge) && !scope.holds_endpoint(roles, TRY(stored_edge_ends(edge)))) return {};
    TRY(validate_edge_incidence_exact(ctx, edge));
    touched |= TRY(edge_or_namesake_is_pack(ctx, edge));
    return {};
  }));
  TRY(scan_prefix_bounded(
      ctx.txn, ctx.store[Cf::kGEdgeIncidence], keys::edge_history_prefix(ctx.shard), ctx.budget,
      [&](ByteView key, ByteView value) { return check_history(ctx, scope, key, value); }));
  return touched;
}

Result<bool> put_node_touches_pack(ApplyContext& ctx, const pb::NodeRecord& node) {
  const Uuid16 uuid = TRY(checked_uuid(node.uuid));
  const AclTag tag = TRY(checked_acl_tag(node.acl_tag));
  for (const uint32_t label : node.labels) TRY(checked_schema_id(label));
  TRY(check_encoded_size(node));
  return TRY(uuid_is_pack(ctx, uuid)) || tag.kind == AclTag::Kind::kPackScope;
}

Result<bool> put_edge_touches_pack(ApplyContext& ctx, const pb::EdgeRecord& edge, Place place) {
  const Uuid16 uuid = TRY(checked_uuid(edge.edge_uuid));
  const Uuid16 src = TRY(checked_uuid(edge.src));
  const Uuid16 dst = TRY(checked_uuid(edge.dst));
  const EdgeEnds ends{src, TRY(checked_schema_id(edge.etype)), dst};
  const AclTag tag = TRY(checked_acl_tag(edge.acl_tag));
  for (const Bytes& episode : edge.episodes) TRY(checked_uuid(episode));
  TRY(check_encoded_size(edge));

  const bool target_is_remote = edge.dst_shard.value_or(ctx.shard) != ctx.shard;
  const RoleSet roles = place == Place::kLanded                         ? RoleSet::kTarget
                        : place == Place::kOutbound || target_is_remote ? RoleSet::kSource
                                                                        : RoleSet::kBoth;
  bool touched = tag.kind == AclTag::Kind::kPackScope;
  const auto stored = TRY(edge_record_budgeted(ctx.txn, ctx.store, ctx.shard, uuid, ctx.budget));
  if (stored) {
    TRY(validate_edge_incidence_exact(ctx, *stored));
    touched |= TRY(is_pack(stored->acl_tag));
  } else if (place != Place::kOutbound) {
    TRY(validate_missing_edge_for_put(ctx, uuid, EdgeIncidence{roles, ends}));
  }
  for (const Role role : kRoles) {
    if (holds(roles, role)) touched |= TRY(node_is_pack(ctx, ends.endpoint(role)));
  }
  touched |= TRY(node_is_pack(ctx, uuid));
  return touched;
}

Result<bool> merge_touches_pack(ApplyContext& ctx, const pb::MergeEntities& merge) {
  bool touched = TRY(uuid_is_pack(ctx, TRY(checked_uuid(merge.winner_uuid))));
  std::unordered_set<Uuid16> losers;
  for (const Bytes& bytes : merge.loser_uuids) {
    const Uuid16 loser = TRY(checked_uuid(bytes));
    if (!losers.insert(loser).second) continue;
    touched |= TRY(uuid_is_pack(ctx, loser));
    touched |= TRY(detached_node_touches_pack(ctx, loser));
  }
  return touched;
}

Result<bool> deleted_node_touches_pack(ApplyContext& ctx, const Uuid16& uuid, bool detach) {
  const bool detached = detach && TRY(detached_node_touches_pack(ctx, uuid));
  return TRY(uuid_is_pack(ctx, uuid)) || detached;
}

// Whether wiping the row touches an element of a pack. Rows of the other families never do.
Result<bool> wiped_row_touches_pack(ApplyContext& ctx, Cf family, ByteView key) {
  const std::optional<Uuid16> element = keys::trailing_uuid(key);
  if (!element) return false;
  switch (family) {
    case Cf::kGNode:
      return deleted_node_touches_pack(ctx, *element, true);
    case Cf::kGEdge:
      return deleted_edge_touches_pack(ctx, *element);
    case Cf::kVVec:
    case Cf::kTStat:
      return uuid_is_pack(ctx, *element);
    default:
      return false;
  }
}

Result<bool> wiped_rows_touch_pack(ApplyContext& ctx, const pb::WipeRows& wipe) {
  const auto family = static_cast<Cf>(wipe.family);
  const Key fork_markers = Key::of(keys::tag::Pack::kForkMarker);
  bool touched = false;
  for (const Bytes& key : wipe.keys) {
    touched |= family == Cf::kPackIndex && !key.starts_with(fork_markers.view());
    touched |= TRY(wiped_row_touches_pack(ctx, family, key));
  }
  return touched;
}

Result<bool> touches_pack(ApplyContext& ctx, const Op& op, Place place, uint64_t depth) {
  const auto element_is_pack = [&](ByteView uuid) -> Result<bool> {
    return uuid_is_pack(ctx, TRY(checked_uuid(uuid)));
  };
  switch (op.arm()) {
    case Op::kPutNode:
      return put_node_touches_pack(ctx, *op.put_node());
    case Op::kDeleteNode:
      return deleted_node_touches_pack(ctx, TRY(checked_uuid(op.delete_node()->uuid)),
                                       op.delete_node()->detach);
    case Op::kPutEdge:
      return put_edge_touches_pack(ctx, *op.put_edge(), place);
    case Op::kDeleteEdge:
      return deleted_edge_touches_pack(ctx, TRY(checked_uuid(op.delete_edge()->edge_uuid)));
    case Op::kSetVector:
      return element_is_pack(op.set_vector()->uuid);
    case Op::kDeleteVector:
      return element_is_pack(op.delete_vector()->uuid);
    case Op::kDegradeElement:
      return element_is_pack(op.degrade_element()->element_uuid);
    case Op::kPutHebbianWeight:
      return element_is_pack(op.put_hebbian_weight()->edge_uuid);
    case Op::kMergeEntities:
      return merge_touches_pack(ctx, *op.merge_entities());

    case Op::kMirror: {
      const pb::MirrorOut& mirror = *op.mirror();
      if (depth >= kMaxMirrorDepth) {
        return fail(GraphError::invalid_batch("Mirror nesting exceeds limit"));
      }
      if (!mirror.effect || mirror.effect->op.arm() == Op::kNone) {
        return fail(GraphError::empty_effect());
      }
      return touches_pack(ctx, mirror.effect->op,
                          mirror.target_shard == ctx.shard ? Place::kLanded : Place::kOutbound,
                          depth + 1);
    }

    case Op::kWipeGroup:
      return graph_wipe_scope_touches_pack(ctx, op.wipe_group()->group_id);
    case Op::kWipeData:
      switch (op.wipe_data()->category) {
        case pb::WipeCategory::kGraph:
          return graph_wipe_scope_touches_pack(ctx, op.wipe_data()->group_id);
        case pb::WipeCategory::kVectors:
          return vector_scope_contains_pack(ctx, op.wipe_data()->group_id);
        default:
          return false;
      }

    case Op::kWipeRows:
      return wiped_rows_touch_pack(ctx, *op.wipe_rows());

    case Op::kPutPackArtifactChunk:
      return true;

    // These change no node, edge or vector.
    case Op::kNone:
    case Op::kPurgeDedup:
    case Op::kPutEnrichment:
    case Op::kAppendSessionMessage:
    case Op::kPutUniqueEntity:
    case Op::kTrimOutbox:
    case Op::kPutChallenge:
    case Op::kPurgeChallenges:
    case Op::kPutDreamCoeffs:
    case Op::kPutDreamJob:
    case Op::kPutContextManifest:
    case Op::kPutPTransM:
    case Op::kPutFusionWeights:
    case Op::kPutTriggerSub:
    case Op::kDeleteTriggerSub:
    case Op::kPutTreeOrdinal:
    case Op::kPutPackForkMarker:
      return false;
  }
  return false;
}

}  // namespace

Result<> authorize_graph_mutation_at_depth(ApplyContext& ctx, const pb::Effect& effect,
                                           uint64_t depth) {
  const bool touched = TRY(touches_pack(ctx, effect.op, Place::kDirect, depth));
  if (touched && ctx.write_origin == pb::WriteOrigin::kNormal) {
    return fail(GraphError::immutable_pack_record());
  }
  return {};
}

}  // namespace kelbrant::graph
