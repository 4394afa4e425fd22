#include "graph/apply/wipe_rows.h"

#include <optional>

#include "graph/apply/authorize.h"
#include "graph/apply/checks.h"
#include "graph/apply/derived_rows.h"
#include "graph/apply/edges/incidence.h"
#include "graph/apply/elements.h"
#include "graph/apply/packs/cleanup.h"
#include "graph/apply/vectors.h"
#include "graph/queues/pending.h"
#include "graph/text/bm25.h"
#include "storage/scan.h"
#include "wire/codec.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

Result<> remove_row(ApplyContext& ctx, Cf family, ByteView key) {
  return ctx.txn.remove(ctx.store[family], key);
}

// Deletes the saved replies (`dedup.h`) to the batches that worked on an episode or a job.
// Otherwise the same data, stored again, would get the same request ids, and never be worked on.
Result<> forget_replies(ApplyContext& ctx, std::string_view batch_kind, const Uuid16& uuid) {
  const Key request_ids = Key::of(ctx.shard, batch_kind, uuid);
  return storage::scan_prefix(
      ctx.txn, ctx.store[Cf::kSDedup], request_ids,
      [&](ByteView key, ByteView) { return remove_row(ctx, Cf::kSDedup, key); });
}

// Writes a row that says which group a session belongs to. Otherwise only its checkpoints do: if
// they are deleted and the turns stay, a later wipe of the group still finds the turns by this row.
Result<> detach_session(ApplyContext& ctx, std::string_view group_id, const Uuid16& session) {
  return ctx.txn.put(ctx.store[Cf::kXRange],
                     keys::detached_session_key(ctx.shard, group_id, session), group_id);
}

// A deleted element keeps its docid, and an edge its history; a wiped one does not.

Result<> wipe_edge(ApplyContext& ctx, const Uuid16& edge) {
  TRY(delete_edge_by_uuid(ctx, edge, Remains::kNothing));
  return delete_docid(ctx, edge);
}

Result<> wipe_node(ApplyContext& ctx, const Uuid16& node) {
  TRY(delete_node(ctx, {.uuid = node.to_bytes(), .detach = true}));
  const Key places = keys::ord_tree_parent_prefix(ctx.shard, node);
  TRY(storage::scan_prefix(ctx.txn, ctx.store[Cf::kOrdTree], places, [&](ByteView key, ByteView) {
    return remove_row(ctx, Cf::kOrdTree, key);
  }));
  return delete_docid(ctx, node);
}

// Leaves the session's turns, as there may be very many.
Result<> wipe_checkpoint(ApplyContext& ctx, const Uuid16& episode) {
  TRY(forget_replies(ctx, "en", episode));  // stages
  TRY(forget_replies(ctx, "rp", episode));  // replays
  const Key key = keys::enrichment_key(ctx.shard, episode);
  const auto row = TRY(ctx.find(Cf::kEnrichment, key));
  if (!row) return {};
  // A checkpoint that does not decode is deleted, too.
  if (const auto header = wire::decode<pb::EnrichCheckpointHeaderProjection>(*row)) {
    TRY(remove_row(ctx, Cf::kEnrichPending, pending_key(ctx.shard, episode, *header)));
    const std::optional<Uuid16> session = Uuid16::from_bytes(header->session_uuid);
    if (session) TRY(detach_session(ctx, header->group_id, *session));
  }
  return remove_row(ctx, Cf::kEnrichment, key);
}

// Takes an element out of the full-text index, with its part of the totals.
Result<> wipe_postings(ApplyContext& ctx, const Uuid16& element) {
  TRY(authorize_element(ctx, element));
  if (const auto node = TRY(stored_node(ctx, element))) {
    TRY(maintain_element_postings(ctx, element, &*node, {}));
  }
  if (const auto edge = TRY(stored_edge(ctx, element))) {
    TRY(maintain_element_postings(ctx, element, &*edge, {}));
  }
  return {};
}

Result<> wipe_pack_row(ApplyContext& ctx, const Key& key) {
  if (const auto listed = keys::parse_pack_record_key(key)) {
    TRY(authorize(ctx, {AclTag::Kind::kPackScope, listed->scope}));
    if (!TRY(ctx.find(Cf::kPackIndex, key))) return {};
    return delete_pack_record(ctx, *listed);
  }
  const Key markers = Key::of(ctx.shard, keys::tag::Pack::kForkMarker);
  if (key.view().starts_with(markers.view())) {
    // The marker's id is also the request id of its batch.
    const ByteView id = key.view().substr(markers.size());
    TRY(remove_row(ctx, Cf::kSDedup, keys::dedup_key(ctx.shard, id)));
  } else if (ctx.write_origin == pb::WriteOrigin::kNormal) {
    return fail(immutable_pack_record());
  }
  return remove_row(ctx, Cf::kPackIndex, key);
}

Result<> wipe_row(ApplyContext& ctx, Cf family, const Key& key) {
  const std::optional<Uuid16> uuid = keys::uuid_from_key(key);
  const auto wipe_named = [&](Result<> (*wipe)(ApplyContext&, const Uuid16&)) -> Result<> {
    return uuid ? wipe(ctx, *uuid) : fail(invalid_batch("wiped key has no uuid"));
  };
  switch (family) {
    case Cf::kGNode:
      return wipe_named(wipe_node);
    case Cf::kGEdge:
      return wipe_named(wipe_edge);
    case Cf::kEnrichment:
      return wipe_named(wipe_checkpoint);
    case Cf::kDreamJobs:
      if (uuid) TRY(forget_replies(ctx, "dr", *uuid));
      return remove_row(ctx, family, key);
    case Cf::kPackIndex:
      return wipe_pack_row(ctx, key);
    case Cf::kVVec:
      if (key.size() != keys::vec_key(0, 0, {}).size()) break;
      TRY(authorize_element(ctx, *keys::trailing_uuid(key)));
      return delete_one_vector(ctx, *keys::trailing_uuid(key), key.view()[keys::kShardSize]);
    case Cf::kTStat:
      if (key.size() != keys::stat_doclen_key(0, 0, {}).size()) break;
      return wipe_postings(ctx, *keys::trailing_uuid(key));
    case Cf::kDDocid:
      if (const auto element = keys::docid_uuid_from_key(key)) {
        return delete_docid(ctx, *element);
      }
      break;

    // The other rows of `x_group` are derived from nodes and edges, too.
    case Cf::kXGroup:
      if (key.size() != keys::group_key(0, {}, storage::ElementKind::kEdge, 0, {}).size()) break;
      if (!keys::lists_deleted_edge(key)) break;
      TRY(wipe_deleted_history(ctx, *keys::trailing_uuid(key)));
      return remove_row(ctx, family, key);

    // The other rows of `x_range` are derived from nodes and edges.
    case Cf::kXRange:
      if (key < keys::range_prefix(ctx.shard, keys::kDetachedSessionIndex)) break;
      return remove_row(ctx, family, key);

    // Nothing is derived from these rows.
    case Cf::kSDedup:
    case Cf::kSessionBuffer:
    case Cf::kChallenges:
    case Cf::kStats:
    case Cf::kCoherence:
    case Cf::kPTrans:
    case Cf::kContextManifest:
    case Cf::kPTransM:
    case Cf::kPCoact:
    case Cf::kFusionW:
    case Cf::kTrigSubs:
    case Cf::kOrdTree:
      return remove_row(ctx, family, key);

    default:
      break;
  }
  return fail(invalid_batch("row cannot be wiped by itself"));
}

}  // namespace

Result<> wipe_rows(ApplyContext& ctx, const pb::WipeRows& effect) {
  if (effect.family >= storage::kFamilies.size()) {
    return fail(invalid_batch("wiped rows are of an unknown family"));
  }
  for (const Bytes& key : effect.keys) {
    TRY(wipe_row(ctx, static_cast<Cf>(effect.family), Key::of(ctx.shard, key)));
    TRY(check_writes(ctx));
  }
  return {};
}

}  // namespace kelbrant::graph
