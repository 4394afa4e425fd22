#include "graph/apply/packs/receipts.h"

#include "base/hash/blake3.h"
#include "graph/apply/checks.h"
#include "graph/rows.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

Key receipt_key(uint32_t shard, const pb::EffectsBatch& batch) {
  return keys::pack_cleanup_receipt_key(shard, blake3(wire::encode(batch)));
}

}  // namespace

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

Result<std::optional<ApplyReply>> read_pack_cleanup_receipt(rivize::Txn& txn, const Store& store,
                                                            uint32_t shard,
                                                            const pb::EffectsBatch& batch) {
  const auto row = TRY(txn.find(store[Cf::kSMeta], receipt_key(shard, batch)));
  if (!row) return std::nullopt;
  if (row->size() != sizeof(uint64_t) + sizeof(uint32_t)) {
    return fail(malformed("Pack cleanup receipt is not 12 bytes"));
  }
  return ApplyReply{load_be<uint64_t>(&(*row)[0]), load_be<uint32_t>(&(*row)[8])};
}

Result<> record_pack_cleanup_receipt(rivize::Txn& txn, const Store& store, uint32_t shard,
                                     const pb::EffectsBatch& batch, ApplyReply reply) {
  return txn.put(store[Cf::kSMeta], receipt_key(shard, batch),
                 Key::of(reply.applied_index, reply.effects_applied));
}

}  // namespace kelbrant::graph
