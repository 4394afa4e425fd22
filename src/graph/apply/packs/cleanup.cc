#include "graph/apply/packs/cleanup.h"

#include "graph/apply/packs/records.h"
#include "graph/apply/wipe_rows.h"
#include "storage/scan.h"

namespace kelbrant::graph {
namespace {

using storage::ElementKind;

Result<> delete_records(ApplyContext& ctx, uint64_t scope, ElementKind kind) {
  return storage::scan_prefix(
      ctx.txn, ctx.store[Cf::kPackIndex], keys::pack_record_prefix(ctx.shard, scope, kind),
      [&](ByteView key, ByteView value) -> Result<> {
        if (!value.empty()) return fail(malformed("Pack inventory value"));
        const std::optional<keys::PackRecordKey> listed = keys::parse_pack_record_key(key);
        if (!listed) return fail(malformed("Pack inventory key"));
        TRY(wipe_pack_record(ctx, *listed));
        return check_writes(ctx);
      });
}

Result<> require_none(ApplyContext& ctx, ByteView prefix) {
  return storage::scan_prefix(
      ctx.txn, ctx.store[Cf::kPackIndex], prefix, [](ByteView, ByteView) -> Result<> {
        return fail(malformed("Pack cleanup left authoritative inventory rows"));
      });
}

}  // namespace

Result<> finish_pack_cleanup(ApplyContext& ctx, const pb::WipeData& effect) {
  const uint64_t scope = effect.pack_scope_id;
  // Edges first, so that no node has any left.
  TRY(delete_records(ctx, scope, ElementKind::kEdge));
  TRY(delete_records(ctx, scope, ElementKind::kNode));
  rivize::ColumnFamily& packs = ctx.store[Cf::kPackIndex];
  const Key artifact = keys::pack_artifact_prefix(ctx.shard, scope);
  TRY(storage::scan(
      storage::key_iterator(ctx.txn, packs, artifact),
      [&](ByteView key, ByteView) -> Result<> { return ctx.txn.remove(packs, key); }));

  const PackScopeCounts counts =
      TRY(read_pack_scope_counts_in_txn(ctx.txn, ctx.store, ctx.shard, scope));
  if (counts != PackScopeCounts()) {
    return fail(malformed("Pack cleanup left nonzero authoritative counts"));
  }
  TRY(require_none(ctx, keys::pack_record_prefix(ctx.shard, scope)));
  return require_none(ctx, artifact);
}

}  // namespace kelbrant::graph
