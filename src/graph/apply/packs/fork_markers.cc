#include "graph/apply/packs/fork_markers.h"

#include "graph/apply/checks.h"
#include "graph/rows.h"
#include "wire/codec.h"

namespace kelbrant::graph {

Result<> put_pack_fork_marker(ApplyContext& ctx, const pb::PutPackForkMarker& marker) {
  const Uuid16 id = TRY(checked_uuid(marker.marker_id));
  if (marker.group_id.empty() || marker.pack_cid.empty() || marker.operation_id.empty()) {
    return fail(invalid_batch("Pack fork marker identity must be non-empty"));
  }
  rivize::ColumnFamily& packs = ctx.store[Cf::kPackIndex];
  const Key key = keys::pack_fork_marker_key(ctx.shard, id);
  const Bytes encoded = wire::encode(marker);
  const auto stored = TRY(ctx.txn.find(packs, key));
  if (!stored) return ctx.txn.put(packs, key, encoded);
  if (*stored != encoded) {
    return fail(invalid_batch("Pack fork marker conflicts with committed operation"));
  }
  return {};
}

Result<std::optional<pb::PutPackForkMarker>> read_pack_fork_marker(const Store& store,
                                                                   uint32_t shard,
                                                                   const Uuid16& marker) {
  rivize::Txn txn = store.begin();
  return get_record<pb::PutPackForkMarker>(txn, store[Cf::kPackIndex],
                                           keys::pack_fork_marker_key(shard, marker));
}

}  // namespace kelbrant::graph
