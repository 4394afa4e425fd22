#include "graph/apply/wipe.h"

#include <unordered_set>
#include <utility>

#include "base/function_ref.h"
#include "graph/apply/budget.h"
#include "graph/apply/checks.h"
#include "graph/apply/derived_rows.h"
#include "graph/apply/elements.h"
#include "graph/apply/packs/records.h"
#include "graph/apply/vectors.h"
#include "graph/apply/wipe_rows.h"
#include "graph/learning/transitions.h"
#include "graph/queues/checkpoints.h"
#include "storage/scan.h"
#include "wire/codec.h"
#include "wire/pb/effects.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

using storage::ElementKind;

// The answer of a visitor.
enum class Row : bool { kKeep, kDelete };

using RowVisitor = FunctionRef<Result<Row>(ByteView key, ByteView value)>;

Result<> wipe_where(ApplyContext& ctx, Cf id, ByteView prefix, RowVisitor visit) {
  rivize::ColumnFamily& family = ctx.store[id];
  return scan_prefix_bounded(ctx.txn, family, prefix, ctx.budget,
                             [&](ByteView key, ByteView value) -> Result<> {
                               if (TRY(visit(key, value)) == Row::kKeep) return {};
                               return ctx.txn.remove(family, key);
                             });
}

// Deletes every row under the prefix. Rows that snapshots leave out may differ between replicas, so
// they do not count against the budget, which decides whether the batch is rejected.
Result<> delete_prefix_streaming(ApplyContext& ctx, Cf id, ByteView prefix) {
  if (storage::kFamilies[std::to_underlying(id)].origin == storage::Family::kReplicated) {
    return wipe_where(ctx, id, prefix,
                      [](ByteView, ByteView) -> Result<Row> { return Row::kDelete; });
  }
  rivize::ColumnFamily& family = ctx.store[id];
  const uint64_t size_before = ctx.txn.size_of_writes();
  TRY(storage::scan(
      storage::key_iterator(ctx.txn, family, prefix),
      [&](ByteView key, ByteView) -> Result<> { return ctx.txn.remove(family, key); }));
  ctx.budget.exempt_writes(ctx.txn.size_of_writes() - size_before);
  return {};
}

Result<> delete_shard_rows(ApplyContext& ctx, std::initializer_list<Cf> families) {
  for (const Cf family : families) {
    TRY(delete_prefix_streaming(ctx, family, keys::shard_prefix(ctx.shard)));
  }
  return {};
}

Result<> wipe_session(ApplyContext& ctx, const Uuid16& session) {
  return delete_prefix_streaming(ctx, Cf::kSessionBuffer, keys::session_prefix(ctx.shard, session));
}

// Deletes one group's checkpoints. `visit` gets each of their sessions only once: scanning a
// session again would have to pass over all its deleted turns.
Result<> wipe_checkpoints_of(ApplyContext& ctx, std::string_view group_id,
                             FunctionRef<Result<>(const Uuid16& session)> visit) {
  std::unordered_set<Uuid16> visited;
  const auto wipe = [&](ByteView key, ByteView value) -> Result<Row> {
    const auto checkpoint = TRY(wire::decode<pb::EnrichCheckpoint>(value));
    if (checkpoint.group_id != group_id) return Row::kKeep;
    const Uuid16 episode = TRY(checkpoint_episode(key));
    TRY(forget_enrichment(ctx, episode));
    TRY(ctx.txn.remove(ctx.store[Cf::kEnrichPending],
                       keys::enrich_pending_key(ctx.shard, group_id, checkpoint.session_uuid,
                                                checkpoint.seq, episode)));
    const std::optional<Uuid16> session = Uuid16::from_bytes(checkpoint.session_uuid);
    if (session && visited.insert(*session).second) TRY(visit(*session));
    return Row::kDelete;
  };
  return wipe_where(ctx, Cf::kEnrichment, keys::enrichment_prefix(ctx.shard), wipe);
}

enum class Turns : bool { kWipedToo, kStay };

// Also deletes checkpoints that do not decode.
Result<> wipe_all_checkpoints(ApplyContext& ctx, Turns turns) {
  const auto wipe = [&](ByteView key, ByteView value) -> Result<Row> {
    TRY(forget_enrichment(ctx, TRY(checkpoint_episode(key))));
    if (turns == Turns::kWipedToo) return Row::kDelete;
    const auto checkpoint = wire::decode<pb::EnrichCheckpointHeaderProjection>(value);
    const auto session = checkpoint ? Uuid16::from_bytes(checkpoint->session_uuid) : std::nullopt;
    if (session) TRY(detach_session(ctx, checkpoint->group_id, *session));
    return Row::kDelete;
  };
  TRY(wipe_where(ctx, Cf::kEnrichment, keys::enrichment_prefix(ctx.shard), wipe));
  return delete_shard_rows(ctx, {Cf::kEnrichPending});
}

// Deletes dream jobs and coefficients; of all groups, if `group_id` is empty. A job about a content
// item belongs to no group.
Result<> wipe_dreams(ApplyContext& ctx, std::string_view group_id) {
  const auto wipe = [&](ByteView key, ByteView value) -> Result<Row> {
    const std::optional<Uuid16> job = keys::uuid_from_key(key);
    if (!group_id.empty()) {
      if (!job) return Row::kKeep;
      const auto record = TRY(wire::decode<pb::DreamJob>(value));
      const std::string* group = record.scope ? record.scope->target.group_id() : nullptr;
      if (!group || *group != group_id) return Row::kKeep;
    }
    if (job) TRY(forget_dreaming(ctx, *job));
    return Row::kDelete;
  };
  TRY(wipe_where(ctx, Cf::kDreamJobs, keys::dream_jobs_prefix(ctx.shard), wipe));
  if (group_id.empty()) return {};
  return ctx.txn.remove(ctx.store[Cf::kDreamJobs],
                        keys::dream_coeffs_key(ctx.shard, storage::group_digest(group_id)));
}

// Deletes fork markers, of all groups if `group_id` is empty. A repeated fork then begins anew.
Result<> wipe_fork_markers(ApplyContext& ctx, std::string_view group_id) {
  const auto wipe = [&](ByteView, ByteView value) -> Result<Row> {
    const auto marker = TRY(wire::decode<pb::PutPackForkMarker>(value));
    if (!group_id.empty() && marker.group_id != group_id) return Row::kKeep;
    // The marker's id is also the request id of its batch.
    TRY(ctx.txn.remove(ctx.store[Cf::kSDedup], keys::dedup_key(ctx.shard, marker.marker_id)));
    return Row::kDelete;
  };
  return wipe_where(ctx, Cf::kPackIndex, Key::of(ctx.shard, keys::tag::Pack::kForkMarker), wipe);
}

Result<> wipe_one_group(ApplyContext& ctx, std::string_view group_id) {
  const Key all = keys::shard_prefix(ctx.shard);
  TRY(scan_prefix_bounded(ctx.txn, ctx.store[Cf::kGNode], all, ctx.budget,
                          [&](ByteView key, ByteView value) -> Result<> {
                            const auto node = TRY(decode_stored_node_at(key, value, ctx.shard));
                            if (node.group_id != group_id) return {};
                            return wipe_node(ctx, *keys::uuid_from_key(key));
                          }));
  TRY(scan_prefix_bounded(ctx.txn, ctx.store[Cf::kGEdge], all, ctx.budget,
                          [&](ByteView key, ByteView value) -> Result<> {
                            const auto edge = TRY(decode_stored_edge_at(key, value, ctx.shard));
                            if (edge.group_id != group_id) return {};
                            return delete_edge_by_uuid(ctx, *keys::uuid_from_key(key));
                          }));

  TRY(wipe_checkpoints_of(ctx, group_id,
                          [&](const Uuid16& session) { return wipe_session(ctx, session); }));
  TRY(wipe_where(ctx, Cf::kXRange, keys::detached_session_prefix(ctx.shard, group_id),
                 [&](ByteView key, ByteView) -> Result<Row> {
                   TRY(wipe_session(ctx, *keys::trailing_uuid(key)));
                   return Row::kDelete;
                 }));

  const storage::GroupDigest digest = storage::group_digest(group_id);
  TRY(ctx.txn.remove(ctx.store[Cf::kCoherence], keys::coherence_key(ctx.shard, digest)));
  TRY(ctx.txn.remove(ctx.store[Cf::kFusionW], keys::fusion_w_key(ctx.shard, digest)));
  TRY(delete_prefix_streaming(ctx, Cf::kContextManifest, manifest_prefix(ctx.shard, group_id)));
  TRY(delete_prefix_streaming(ctx, Cf::kXRange, keys::unique_entity_prefix(ctx.shard, group_id)));
  TRY(wipe_where(ctx, Cf::kTrigSubs, all, [&](ByteView, ByteView value) -> Result<Row> {
    const auto subscription = TRY(wire::decode<pb::TriggerSub>(value));
    return subscription.group_id == group_id ? Row::kDelete : Row::kKeep;
  }));
  TRY(wipe_fork_markers(ctx, group_id));
  return wipe_dreams(ctx, group_id);
}

// Each vector leaves a tombstone in `v_log`, for the indexes that are in memory now.
Result<> wipe_vectors(ApplyContext& ctx, std::string_view group_id) {
  const auto is_in_group = [&](const Uuid16& element) -> Result<bool> {
    if (group_id.empty()) return true;
    const auto node = TRY(node_record_budgeted(ctx.txn, ctx.store, ctx.shard, element, ctx.budget));
    if (node && node->group_id == group_id) return true;
    const auto edge = TRY(edge_record_budgeted(ctx.txn, ctx.store, ctx.shard, element, ctx.budget));
    return edge && edge->group_id == group_id;
  };
  const auto wipe = [&](ByteView key, ByteView) -> Result<> {
    if (key.size() != keys::vec_key(0, 0, {}).size()) {
      return fail(GraphError::malformed("v_vec key length"));
    }
    const Uuid16 element = *keys::trailing_uuid(key);
    if (!TRY(is_in_group(element))) return {};
    return delete_one_vector(ctx, element, key[keys::kShardSize]);
  };
  return scan_prefix_bounded(ctx.txn, ctx.store[Cf::kVVec], keys::shard_prefix(ctx.shard),
                             ctx.budget, wipe);
}

Result<> wipe_every_group(ApplyContext& ctx) {
  // Deletes edges one by one: the history of each stays, and other shards hold copies of some.
  const auto wipe_edge = [&](ByteView key, ByteView value) -> Result<> {
    TRY(decode_stored_edge_at(key, value, ctx.shard));
    return delete_edge_by_uuid(ctx, *keys::uuid_from_key(key), EdgeVectors::kLeave);
  };
  TRY(scan_prefix_bounded(ctx.txn, ctx.store[Cf::kGEdge], keys::shard_prefix(ctx.shard), ctx.budget,
                          wipe_edge));
  for (const Key& prefix : keys::active_edge_incidence_prefixes(ctx.shard)) {
    TRY(delete_prefix_streaming(ctx, Cf::kGEdgeIncidence, prefix));
  }
  TRY(wipe_all_checkpoints(ctx, Turns::kWipedToo));
  TRY(wipe_dreams(ctx, {}));
  TRY(wipe_fork_markers(ctx, {}));
  TRY(delete_shard_rows(
      ctx, {Cf::kGNode,           Cf::kGEdge,   Cf::kGOut,     Cf::kGIn,           Cf::kXLabel,
            Cf::kXRange,          Cf::kTPost,   Cf::kTStat,    Cf::kSessionBuffer, Cf::kChallenges,
            Cf::kDDocid,          Cf::kStats,   Cf::kRefIndex, Cf::kCoherence,     Cf::kPTrans,
            Cf::kContextManifest, Cf::kPTransM, Cf::kPCoact,   Cf::kFusionW,       Cf::kTrigSubs,
            Cf::kOrdTree,         Cf::kXGroup}));
  TRY(wipe_vectors(ctx, {}));
  return delete_shard_rows(ctx, {Cf::kVHnsw});
}

// Removes all that an installed pack has brought, as its inventory lists it, and proves that
// nothing is left.
class PackCleanup {
 public:
  PackCleanup(ApplyContext& ctx, const pb::WipeData& effect)
      : ctx_(ctx), scope_(effect.pack_scope_id) {}

  Result<> run() {
    // Edges first, so that no node has any left.
    TRY(delete_records(ElementKind::kEdge));
    TRY(delete_records(ElementKind::kNode));
    const Key artifact = keys::pack_artifact_prefix(ctx_.shard, scope_);
    TRY(delete_prefix_streaming(ctx_, Cf::kPackIndex, artifact));

    const PackScopeCounts counts =
        TRY(read_pack_scope_counts_in_txn(ctx_.txn, ctx_.store, ctx_.shard, scope_));
    if (counts != PackScopeCounts()) {
      return fail(GraphError::malformed("Pack cleanup left nonzero authoritative counts"));
    }
    TRY(require_none(keys::pack_record_prefix(ctx_.shard, scope_)));
    return require_none(artifact);
  }

 private:
  Result<> delete_records(ElementKind kind) {
    return scan_prefix_bounded(
        ctx_.txn, ctx_.store[Cf::kPackIndex], keys::pack_record_prefix(ctx_.shard, scope_, kind),
        ctx_.budget, [&](ByteView key, ByteView value) -> Result<> {
          if (!value.empty()) return fail(GraphError::malformed("Pack inventory value"));
          const std::optional<keys::PackRecordKey> listed = keys::parse_pack_record_key(key);
          if (!listed) return fail(GraphError::malformed("Pack inventory key"));
          return wipe_pack_record(ctx_, *listed);
        });
  }

  Result<> require_none(ByteView prefix) {
    return storage::scan_prefix(
        ctx_.txn, ctx_.store[Cf::kPackIndex], prefix, [](ByteView, ByteView) -> Result<> {
          return fail(GraphError::malformed("Pack cleanup left authoritative inventory rows"));
        });
  }

  ApplyContext& ctx_;
  const uint64_t scope_;
};

}  // namespace

Result<> wipe_group(ApplyContext& ctx, std::string_view group_id) {
  return group_id.empty() ? wipe_every_group(ctx) : wipe_one_group(ctx, group_id);
}

Result<> wipe_data(ApplyContext& ctx, const pb::WipeData& effect) {
  if (ctx.write_origin == pb::WriteOrigin::kPackCleanup) return PackCleanup(ctx, effect).run();
  if (effect.pack_scope_id != 0) {
    return fail(GraphError::invalid_batch("ordinary WipeData cannot carry Pack scope authority"));
  }
  switch (effect.category) {
    case pb::WipeCategory::kGraph:
      return wipe_group(ctx, effect.group_id);
    case pb::WipeCategory::kEnrichment:
      if (effect.group_id.empty()) return wipe_all_checkpoints(ctx, Turns::kStay);
      return wipe_checkpoints_of(ctx, effect.group_id, [&](const Uuid16& session) {
        return detach_session(ctx, effect.group_id, session);
      });
    case pb::WipeCategory::kDreams:
      return wipe_dreams(ctx, effect.group_id);
    case pb::WipeCategory::kVectors:
      return wipe_vectors(ctx, effect.group_id);
    case pb::WipeCategory::kPostings:
      return delete_shard_rows(ctx, {Cf::kTPost, Cf::kTStat});
    case pb::WipeCategory::kUnspecified:
      break;
  }
  return {};  // also for a category that this version does not know
}

}  // namespace kelbrant::graph
