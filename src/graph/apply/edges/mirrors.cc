#include "graph/apply/edges/mirrors.h"

#include <utility>

#include "graph/meta.h"
#include "storage/scan.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

using storage::MetaTag;

// How many messages a delivery nests around a mirror. A mirror that is nested too deeply for the
// receiver to decode would block the outbox for good.
constexpr int kLevelsAroundMirror = 4;

}  // namespace

Result<> mirror_out(ApplyContext& ctx, const pb::MirrorOut& mirror) {
  if (!wire::check(mirror).readable(kLevelsAroundMirror)) {
    return fail(invalid_batch("mirror nests too deeply"));
  }
  const uint64_t seq = TRY(read_meta_number(ctx, MetaTag::kOutboxSeq, "outbox seq"));
  TRY(ctx.txn.put(ctx.store[Cf::kSOutbox], keys::outbox_key(ctx.shard, seq), wire::encode(mirror)));
  return write_meta_number(ctx, MetaTag::kOutboxSeq, seq + 1);
}

pb::MirrorOut inverse_edge_mirror(uint32_t target_shard, const pb::EdgeRecord& edge) {
  pb::EdgeRecord copy = edge;
  copy.group_id.clear();
  copy.dst_shard.reset();
  copy.routing_epoch.reset();
  return {.target_shard = target_shard, .effect = pb::Effect::put_edge(std::move(copy))};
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
