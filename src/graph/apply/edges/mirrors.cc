#include "graph/apply/edges/mirrors.h"

#include <utility>

#include "graph/apply/authorize.h"
#include "graph/apply/checks.h"
#include "graph/meta.h"
#include "storage/scan.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

using storage::MetaTag;

// How many messages a delivery nests around a mirror. A mirror that is nested too deeply for the
// receiver to decode would block the outbox for good.
constexpr int kLevelsAroundMirror = 4;

// How deep an effect may be nested in mirrors.
constexpr uint64_t kMaxMirrorDepth = 8;

}  // namespace

Result<> check_mirror(const pb::MirrorOut& mirror, uint64_t depth) {
  if (!mirror.effect || mirror.effect->op.arm() == pb::Effect::Op::kNone) {
    return fail(empty_effect());
  }
  return require(depth < kMaxMirrorDepth, "Mirror nesting exceeds limit");
}

Result<> check_mirrored(ApplyContext& ctx, const pb::Effect& effect, uint64_t depth) {
  const auto check_element = [&](ByteView uuid) -> Result<> {
    return authorize_element(ctx, TRY(checked_uuid(uuid)));
  };
  const auto& op = effect.op;
  switch (op.arm()) {
    using Op = pb::Effect::Op;
    case Op::kPutNode: {
      const pb::NodeRecord& node = *op.put_node();
      TRY(authorize(ctx, TRY(checked_acl_tag(node.acl_tag))));
      for (const uint32_t label : node.labels) TRY(checked_schema_id(label));
      TRY(encode_checked_node(node));
      return check_element(node.uuid);
    }
    case Op::kPutEdge: {
      const pb::EdgeRecord& edge = *op.put_edge();
      TRY(authorize(ctx, TRY(checked_acl_tag(edge.acl_tag))));
      TRY(checked_schema_id(edge.etype));
      for (const Bytes& uuid : edge.episodes) TRY(checked_uuid(uuid));
      TRY(encode_checked_edge(edge));
      TRY(check_element(edge.edge_uuid));
      TRY(checked_uuid(edge.dst));  // which is a node of the other shard
      TRY(authorize_node(ctx, TRY(checked_uuid(edge.src))));
      return {};
    }
    case Op::kDeleteNode:
      return check_element(op.delete_node()->uuid);
    case Op::kDeleteEdge:
      return check_element(op.delete_edge()->edge_uuid);
    case Op::kSetVector:
      return check_element(op.set_vector()->uuid);
    case Op::kDeleteVector:
      return check_element(op.delete_vector()->uuid);
    case Op::kDegradeElement:
      return check_element(op.degrade_element()->element_uuid);
    case Op::kPutHebbianWeight:
      return check_element(op.put_hebbian_weight()->edge_uuid);
    case Op::kMergeEntities:
      for (const Bytes& loser : op.merge_entities()->loser_uuids) TRY(check_element(loser));
      return check_element(op.merge_entities()->winner_uuid);
    case Op::kMirror:
      TRY(check_mirror(*op.mirror(), depth));
      return check_mirrored(ctx, *op.mirror()->effect, depth + 1);
    case Op::kPutPackArtifactChunk:
      return authorize(ctx,
                       {AclTag::Kind::kPackScope, op.put_pack_artifact_chunk()->pack_scope_id});
    default:
      return {};
  }
}

Result<> mirror_out(ApplyContext& ctx, const pb::MirrorOut& mirror) {
  if (!wire::check(mirror).readable(kLevelsAroundMirror)) {
    return fail(invalid_batch("mirror nests too deeply"));
  }
  const uint64_t seq = TRY(read_meta_number(ctx, MetaTag::kOutboxSeq, "outbox seq"));
  TRY(ctx.txn.put(ctx.store[Cf::kSOutbox], keys::outbox_key(ctx.shard, seq), wire::encode(mirror)));
  return write_meta_number(ctx, MetaTag::kOutboxSeq, seq + 1);
}

pb::MirrorOut inverse_edge_mirror(uint32_t target_shard, const pb::EdgeRecord& edge,
                                  std::string_view etype_name) {
  pb::EdgeRecord copy = edge;
  copy.group_id.clear();
  copy.dst_shard.reset();
  copy.routing_epoch.reset();
  return {.target_shard = target_shard,
          .effect = pb::Effect::put_edge(std::move(copy)),
          .etype_name = std::string(etype_name)};
}

pb::MirrorOut edge_deletion_mirror(uint32_t target_shard, const Uuid16& edge) {
  return {.target_shard = target_shard,
          .effect = pb::Effect::delete_edge({.edge_uuid = edge.to_bytes()})};
}

Result<> trim_outbox(ApplyContext& ctx, uint64_t upto_seq) {
  rivize::ColumnFamily& outbox = ctx.store[Cf::kSOutbox];
  return storage::scan_range(
      ctx.txn, outbox, keys::outbox_key(ctx.shard, 0), keys::outbox_key(ctx.shard, upto_seq),
      [&](ByteView key, ByteView) -> Result<> { return ctx.txn.remove(outbox, key); });
}

}  // namespace kelbrant::graph
